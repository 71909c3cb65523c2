#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/error.h"
#include "base/time.h"
#include "model/client.h"
#include "model/penalty.h"
#include "record/value.h"

namespace qv {

// Declared only, so that a change to one record recompiles only the files that use it.
struct AdminNote;
struct AdminUser;
struct Alias;
struct AuditEntry;
struct BugJob;
struct BugReport;
struct ChatMessage;
struct DashboardSummary;
struct EffectiveUser;
struct GameServer;
struct Group;
struct Hub;
struct HubHostInfo;
struct HubMetricSample;
struct KnownUser;
struct MapConfig;
struct MapConfigDefault;
struct MapRepoEntry;
struct PlayerGroup;
struct PlayerGroupMember;
struct PushedChatLine;
struct PushedPlayer;
struct PushFailure;
struct ServerMap;
struct ServerMapScanStatus;
struct SyncQueueEntry;
struct VoteRecord;

namespace sql {
class Connection;
class Database;
class Value;
}  // namespace sql

class StorageError : public Error {
public:
    enum class Kind { ConnectionFailed, QueryFailed, NotFound, Other };

    // The message is the one shown to people: "Query failed: {}" and so on around the detail.
    StorageError(Kind kind, std::string_view detail);

    Kind kind;
    std::string detail;  // the database's own text
};

// The record, or StorageError "Record not found" where the caller needs it to exist.
template <class T>
T found(std::optional<T> record) {
    if (!record) throw StorageError(StorageError::Kind::NotFound, "");
    return *std::move(record);
}

enum class StorageProtocol { Sqlite, Mysql };

template <class T>
struct Page {
    std::vector<T> rows;
    std::int64_t total = 0;  // of all rows that match
};

struct InstalledMap {
    std::string map_name;
    std::optional<std::string> pk3_filename;
};

// All persistent data. A process has one store; it is thread-safe and its calls block. They throw
// StorageError when the database fails, and return nullopt for a missing row. Saving a record whose
// id is 0 or less inserts it; the result is the row's id.
class Storage {
public:
    using Id = std::int64_t;

    virtual ~Storage() = default;
    virtual StorageProtocol protocol() const = 0;
    virtual std::vector<std::string> get_tables() = 0;
    // Closes the connections. No other call may follow.
    void shutdown();

    // Players
    std::optional<Client> get_client(Id id);
    std::optional<Client> get_client_by_guid(std::string_view guid);
    std::vector<Client> find_clients(std::string_view query);  // the 50 shortest names
    // As find_clients(), but a GUID matches only as a whole.
    std::vector<Client> find_clients_by_name_or_whole_guid(std::string_view query);
    std::vector<Client> find_clients_by_alias(std::string_view query);  // at most 50
    Page<Client> list_clients(std::uint32_t limit, std::uint32_t offset,
                              std::optional<std::string_view> search, std::string_view sort_by,
                              std::string_view order);
    std::int64_t get_client_count_by_level(std::uint32_t level);
    // Writes the whole profile. For a player who is on the server use save_client_sighting().
    Id save_client(const Client& client);
    // Updates what the game reports about a stored player: name, address, account and last visit.
    // Absent and empty values keep the stored ones; rights, greeting and login are untouched.
    void save_client_sighting(const Client& client);
    void set_client_group_bits(Id client_id, std::uint64_t group_bits);
    void set_client_greeting(Id client_id, std::string_view greeting);
    // Gives the player the highest level if no stored player has it yet; false otherwise.
    bool claim_ownership(Id client_id);
    void save_alias(Id client_id, std::string_view alias);
    std::vector<Alias> get_aliases(Id client_id);  // most used first
    std::vector<Group> get_groups();               // lowest level first
    std::optional<Group> get_group(Id id);

    // Penalties, newest first
    std::vector<Penalty> get_penalties(Id client_id, std::optional<PenaltyType> type);
    std::optional<Penalty> get_last_penalty(Id client_id, PenaltyType type);
    std::vector<Penalty> get_last_bans(std::uint32_t limit);
    std::vector<Penalty> get_penalties_by_server(Id server_id, std::uint32_t limit);
    std::int64_t count_penalties(Id client_id, PenaltyType type);  // active ones
    Id save_penalty(const Penalty& penalty);
    void disable_penalties(Id client_id, PenaltyType type);
    bool disable_last_penalty(Id client_id, PenaltyType type);
    std::uint64_t disable_all_penalties_of_type(Id client_id, PenaltyType type);
    // An active ban, or an active temporary ban that has not ended.
    bool is_banned(Id client_id);

    // Web accounts
    std::optional<AdminUser> get_admin_user(std::string_view username);
    std::optional<AdminUser> get_admin_user_by_id(Id id);
    std::vector<AdminUser> get_admin_users();
    Id save_admin_user(const AdminUser& user);
    // Changes only the fields that are given.
    void update_admin_user(Id id, std::optional<std::string_view> password_hash,
                           std::optional<std::string_view> role);
    // Also deletes the account's note. An account with audit entries is refused with StorageError.
    void delete_admin_user(Id id);
    Id save_audit_entry(const AuditEntry& entry);
    std::vector<AuditEntry> get_audit_log(std::uint32_t limit, std::uint32_t offset);
    std::vector<AuditEntry> get_audit_log_by_server(Id server_id, std::uint32_t limit,
                                                    std::uint32_t offset);
    std::optional<AdminNote> get_admin_note(Id admin_user_id);
    void save_admin_note(Id admin_user_id, std::string_view content);

    // Chat, votes, statistics
    Id save_chat_message(const ChatMessage& message);
    std::vector<ChatMessage> search_chat_messages(std::optional<std::string_view> query,
                                                  std::optional<Id> client_id, std::uint32_t limit,
                                                  std::optional<Id> before_id);
    std::vector<ChatMessage> get_chat_messages(std::uint32_t limit, std::optional<Id> before_id);
    std::vector<ChatMessage> get_chat_messages_by_server(Id server_id, std::uint32_t limit,
                                                         std::optional<Id> before_id);
    Id save_vote(const VoteRecord& vote);
    std::vector<VoteRecord> get_recent_votes(std::uint32_t limit);
    DashboardSummary get_dashboard_summary();
    std::vector<Json> get_xlr_leaderboard(std::uint32_t limit, std::uint32_t offset);
    std::optional<Json> get_xlr_player_stats(Id client_id);
    std::vector<Json> get_xlr_weapon_stats(std::optional<Id> client_id);
    std::vector<Json> get_xlr_map_stats();

    // Maps
    std::vector<MapConfig> get_map_configs();
    std::optional<MapConfig> get_map_config(std::string_view map_name);
    std::optional<MapConfig> get_map_config_by_id(Id id);
    Id save_map_config(const MapConfig& config);
    void delete_map_config(Id id);
    // The map's settings, made from its default when it has none yet.
    MapConfig ensure_map_config(std::string_view map_name);
    std::vector<MapConfigDefault> get_map_config_defaults();
    std::optional<MapConfigDefault> get_map_config_default(std::string_view map_name);
    void save_map_config_default(const MapConfigDefault& settings);
    void delete_map_config_default(std::string_view map_name);
    std::uint64_t upsert_map_repo_entries(const std::vector<MapRepoEntry>& entries);
    Page<MapRepoEntry> search_map_repo(std::string_view query, std::uint32_t limit,
                                       std::uint32_t offset);
    std::optional<MapRepoEntry> get_map_repo_entry(std::string_view filename);
    std::uint64_t prune_map_repo_entries(Time older_than);
    std::int64_t count_map_repo_entries();
    std::optional<Time> latest_map_repo_refresh();
    std::int64_t replace_server_maps(Id server_id, const std::vector<InstalledMap>& maps,
                                     Time seen_at);
    void mark_server_map_pending(Id server_id, std::string_view map_name,
                                 std::optional<std::string_view> pk3_filename, Time at);
    std::vector<ServerMap> list_server_maps(Id server_id);
    std::optional<ServerMapScanStatus> get_server_map_scan(Id server_id);
    void record_server_map_scan(Id server_id, bool ok, std::optional<std::string_view> error,
                                std::int64_t map_count, Time at);
    void delete_server_maps(Id server_id);

    // Game servers and hubs
    std::vector<GameServer> get_servers();
    std::optional<GameServer> get_server(Id id);
    std::optional<GameServer> get_server_by_fingerprint(std::string_view fingerprint);
    // Writes the whole record. To change a stored one use change_server().
    Id save_server(const GameServer& server);
    // Atomically reads the record, applies the function and writes it back; false if there is no
    // such record. The function must not call the store and may be retried with a fresh record. The
    // same applies to change_hub() and change_bug_job().
    bool change_server(Id id, const std::function<void(GameServer&)>& change);
    // Stamps last_seen unless the new status is "offline".
    void update_server_status(Id id, std::string_view status,
                              std::optional<std::string_view> current_map,
                              std::int32_t player_count, std::int32_t max_clients);
    void set_server_update_channel(Id id, std::string_view channel);
    void set_server_update_interval(Id id, std::int64_t seconds);
    void set_server_update_enabled(Id id, bool enabled);
    void delete_server(Id id);
    std::vector<Hub> get_hubs();
    std::optional<Hub> get_hub(Id id);
    std::optional<Hub> get_hub_by_fingerprint(std::string_view fingerprint);
    Id save_hub(const Hub& hub);
    bool change_hub(Id id, const std::function<void(Hub&)>& change);
    void set_hub_update_channel(Id id, std::string_view channel);
    void set_hub_update_interval(Id id, std::int64_t seconds);
    void set_hub_update_enabled(Id id, bool enabled);
    void delete_hub(Id id);
    void upsert_host_info(const HubHostInfo& info);
    std::optional<HubHostInfo> get_host_info(Id hub_id);
    void record_host_metric(const HubMetricSample& sample);
    std::vector<HubMetricSample> get_host_metrics(Id hub_id, Time since);
    std::uint64_t prune_host_metrics(Time older_than);
    std::vector<GameServer> list_clients_for_hub(Id hub_id);

    // What bots push to the master
    // The id of the player with that GUID, who is created under the name if there is none.
    Id ensure_client(std::string_view guid, std::string_view name);
    // Each of these two is one transaction and creates the players of new GUIDs. An item that the
    // database refuses is returned and does not undo the others.
    std::vector<PushFailure> save_pushed_chat(const std::vector<PushedChatLine>& lines);
    // The group bits are kept for get_server_known_users() only; the player's record keeps its own.
    std::vector<PushFailure> save_pushed_players(Id server_id,
                                                 const std::vector<PushedPlayer>& players);

    // Sync queue
    Id enqueue_sync(std::string_view entity_type, std::optional<Id> entity_id,
                    std::string_view action, std::string_view payload, std::optional<Id> server_id);
    // One row per payload, without entity id, in one transaction.
    void enqueue_sync_batch(std::string_view entity_type, std::string_view action,
                            const std::vector<std::string>& payloads, Id server_id);
    // With a server id, leaves out the rows that have another one.
    std::vector<SyncQueueEntry> dequeue_sync(std::int32_t limit, std::optional<Id> server_id = {});
    void mark_synced(const std::vector<Id>& ids);
    void retry_sync(Id id);
    std::uint64_t prune_synced(std::uint32_t older_than_days);

    // Player groups
    virtual std::vector<PlayerGroup> list_player_groups() = 0;
    virtual std::optional<PlayerGroup> get_player_group(Id id) = 0;
    virtual Id create_player_group(std::string_view name, std::string_view description) = 0;
    virtual void update_player_group(Id id, std::string_view name,
                                     std::string_view description) = 0;
    virtual void delete_player_group(Id id) = 0;
    virtual std::vector<PlayerGroupMember> list_player_group_members(Id player_group_id) = 0;
    virtual std::optional<PlayerGroupMember> get_player_group_member(
        Id player_group_id, std::string_view client_guid) = 0;
    virtual Id upsert_player_group_member(Id player_group_id, std::string_view client_guid,
                                          std::uint64_t group_bits, std::string_view note) = 0;
    virtual void delete_player_group_member(Id player_group_id, std::string_view client_guid) = 0;
    virtual std::vector<PlayerGroup> get_server_player_groups(Id server_id) = 0;
    // The order of the ids is the order of priority.
    virtual void set_server_player_groups(Id server_id,
                                          const std::vector<Id>& player_group_ids) = 0;
    // The players with rights that the master grants on the server.
    virtual std::vector<EffectiveUser> get_effective_users(Id server_id) = 0;
    // The highest group bits that the server's groups give the player.
    virtual std::optional<std::uint64_t> get_effective_permission_for_guid(
        Id server_id, std::string_view client_guid) = 0;
    virtual void record_server_client(Id server_id, std::string_view client_guid,
                                      std::optional<std::string_view> name,
                                      std::optional<std::string_view> ip,
                                      std::optional<std::string_view> auth) = 0;
    virtual std::vector<KnownUser> get_server_known_users(Id server_id) = 0;

    // Bug tracking
    Id create_bug_report(const BugReport& report);
    std::optional<BugReport> get_bug_report(Id id);
    std::vector<BugReport> list_bug_reports(std::optional<std::string_view> status,
                                            std::uint32_t limit, std::uint32_t offset);
    void update_bug_report(const BugReport& report);
    bool change_bug_report(Id id, const std::function<void(BugReport&)>& change);
    void delete_bug_report(Id id);
    std::int64_t count_recent_bug_reports_by_ip(std::string_view ip, Time since);
    Id create_bug_job(const BugJob& job);
    std::optional<BugJob> get_bug_job(Id id);
    std::vector<BugJob> list_bug_jobs(std::optional<Id> bug_report_id, std::uint32_t limit,
                                      std::uint32_t offset);
    std::vector<BugJob> list_unfinished_bug_jobs();
    void update_bug_job(const BugJob& job);  // leaves the log as it is
    bool change_bug_job(Id id, const std::function<void(BugJob&)>& change);
    void append_bug_job_log(Id id, std::string_view text);
    void set_bug_job_status(Id id, std::string_view status, std::optional<std::string_view> error);

protected:
    // The database belongs to the derived class.
    explicit Storage(sql::Database& database) : database_(database) {}

    // Converts a timestamp to this database's column format.
    virtual sql::Value timestamp_value(std::optional<Time> time) const = 0;

    // record_server_client() within a transaction. Does nothing where sightings are not kept.
    virtual void write_server_client(sql::Connection&, Id /*server_id*/, std::string_view /*guid*/,
                                     std::optional<std::string_view> /*name*/,
                                     std::optional<std::string_view> /*ip*/,
                                     std::optional<std::string_view> /*auth*/) {}

    sql::Database& database_;
};

}  // namespace qv
