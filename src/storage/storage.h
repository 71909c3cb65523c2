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
    // Closes the connections. No other call may follow.
    virtual void shutdown() = 0;
    virtual std::vector<std::string> get_tables() = 0;

    // Players
    virtual std::optional<Client> get_client(Id id) = 0;
    virtual std::optional<Client> get_client_by_guid(std::string_view guid) = 0;
    virtual std::vector<Client> find_clients(std::string_view query) = 0;  // at most 50
    // As find_clients(), but a GUID matches only as a whole.
    virtual std::vector<Client> find_clients_by_name_or_whole_guid(std::string_view query) = 0;
    virtual std::vector<Client> find_clients_by_alias(std::string_view query) = 0;  // at most 50
    virtual Page<Client> list_clients(std::uint32_t limit, std::uint32_t offset,
                                      std::optional<std::string_view> search,
                                      std::string_view sort_by, std::string_view order) = 0;
    virtual std::int64_t get_client_count_by_level(std::uint32_t level) = 0;
    // Writes the whole profile. For a player who is on the server use save_client_sighting().
    virtual Id save_client(const Client& client) = 0;
    // Updates what the game reports about a stored player: name, address, account and last visit.
    // Absent and empty values keep the stored ones; rights, greeting and login are untouched.
    virtual void save_client_sighting(const Client& client) = 0;
    virtual void set_client_group_bits(Id client_id, std::uint64_t group_bits) = 0;
    virtual void set_client_greeting(Id client_id, std::string_view greeting) = 0;
    // Gives the player the highest level if no stored player has it yet; false otherwise.
    virtual bool claim_ownership(Id client_id) = 0;
    virtual void save_alias(Id client_id, std::string_view alias) = 0;
    virtual std::vector<Alias> get_aliases(Id client_id) = 0;  // most used first
    virtual std::vector<Group> get_groups() = 0;               // lowest level first
    virtual std::optional<Group> get_group(Id id) = 0;

    // Penalties, newest first
    virtual std::vector<Penalty> get_penalties(Id client_id, std::optional<PenaltyType> type) = 0;
    virtual std::optional<Penalty> get_last_penalty(Id client_id, PenaltyType type) = 0;
    virtual std::vector<Penalty> get_last_bans(std::uint32_t limit) = 0;
    virtual std::vector<Penalty> get_penalties_by_server(Id server_id, std::uint32_t limit) = 0;
    virtual std::int64_t count_penalties(Id client_id, PenaltyType type) = 0;  // active ones
    virtual Id save_penalty(const Penalty& penalty) = 0;
    virtual void disable_penalties(Id client_id, PenaltyType type) = 0;
    virtual bool disable_last_penalty(Id client_id, PenaltyType type) = 0;
    virtual std::uint64_t disable_all_penalties_of_type(Id client_id, PenaltyType type) = 0;
    // An active ban, or an active temporary ban that has not ended.
    bool is_banned(Id client_id);

    // Web accounts
    virtual std::optional<AdminUser> get_admin_user(std::string_view username) = 0;
    virtual std::optional<AdminUser> get_admin_user_by_id(Id id) = 0;
    virtual std::vector<AdminUser> get_admin_users() = 0;
    virtual Id save_admin_user(const AdminUser& user) = 0;
    // Changes only the fields that are given.
    virtual void update_admin_user(Id id, std::optional<std::string_view> password_hash,
                                   std::optional<std::string_view> role) = 0;
    // Also deletes the account's note. An account with audit entries is refused with StorageError.
    virtual void delete_admin_user(Id id) = 0;
    virtual Id save_audit_entry(const AuditEntry& entry) = 0;
    virtual std::vector<AuditEntry> get_audit_log(std::uint32_t limit, std::uint32_t offset) = 0;
    virtual std::vector<AuditEntry> get_audit_log_by_server(Id server_id, std::uint32_t limit,
                                                            std::uint32_t offset) = 0;
    virtual std::optional<AdminNote> get_admin_note(Id admin_user_id) = 0;
    virtual void save_admin_note(Id admin_user_id, std::string_view content) = 0;

    // Chat, votes, statistics
    virtual Id save_chat_message(const ChatMessage& message) = 0;
    virtual std::vector<ChatMessage> search_chat_messages(std::optional<std::string_view> query,
                                                          std::optional<Id> client_id,
                                                          std::uint32_t limit,
                                                          std::optional<Id> before_id) = 0;
    std::vector<ChatMessage> get_chat_messages(std::uint32_t limit, std::optional<Id> before_id);
    virtual std::vector<ChatMessage> get_chat_messages_by_server(Id server_id, std::uint32_t limit,
                                                                 std::optional<Id> before_id) = 0;
    virtual Id save_vote(const VoteRecord& vote) = 0;
    virtual std::vector<VoteRecord> get_recent_votes(std::uint32_t limit) = 0;
    virtual DashboardSummary get_dashboard_summary() = 0;
    virtual std::vector<Json> get_xlr_leaderboard(std::uint32_t limit, std::uint32_t offset) = 0;
    virtual std::optional<Json> get_xlr_player_stats(Id client_id) = 0;
    virtual std::vector<Json> get_xlr_weapon_stats(std::optional<Id> client_id) = 0;
    virtual std::vector<Json> get_xlr_map_stats() = 0;

    // Maps
    virtual std::vector<MapConfig> get_map_configs() = 0;
    virtual std::optional<MapConfig> get_map_config(std::string_view map_name) = 0;
    virtual std::optional<MapConfig> get_map_config_by_id(Id id) = 0;
    virtual Id save_map_config(const MapConfig& config) = 0;
    virtual void delete_map_config(Id id) = 0;
    // The map's settings, made from its default when it has none yet.
    virtual MapConfig ensure_map_config(std::string_view map_name) = 0;
    virtual std::vector<MapConfigDefault> get_map_config_defaults() = 0;
    virtual std::optional<MapConfigDefault> get_map_config_default(std::string_view map_name) = 0;
    virtual void save_map_config_default(const MapConfigDefault& settings) = 0;
    virtual void delete_map_config_default(std::string_view map_name) = 0;
    virtual std::uint64_t upsert_map_repo_entries(const std::vector<MapRepoEntry>& entries) = 0;
    virtual Page<MapRepoEntry> search_map_repo(std::string_view query, std::uint32_t limit,
                                               std::uint32_t offset) = 0;
    virtual std::optional<MapRepoEntry> get_map_repo_entry(std::string_view filename) = 0;
    virtual std::uint64_t prune_map_repo_entries(Time older_than) = 0;
    virtual std::int64_t count_map_repo_entries() = 0;
    virtual std::optional<Time> latest_map_repo_refresh() = 0;
    virtual std::int64_t replace_server_maps(Id server_id, const std::vector<InstalledMap>& maps,
                                             Time seen_at) = 0;
    virtual void mark_server_map_pending(Id server_id, std::string_view map_name,
                                         std::optional<std::string_view> pk3_filename, Time at) = 0;
    virtual std::vector<ServerMap> list_server_maps(Id server_id) = 0;
    virtual std::optional<ServerMapScanStatus> get_server_map_scan(Id server_id) = 0;
    virtual void record_server_map_scan(Id server_id, bool ok,
                                        std::optional<std::string_view> error,
                                        std::int64_t map_count, Time at) = 0;
    virtual void delete_server_maps(Id server_id) = 0;

    // Game servers and hubs
    virtual std::vector<GameServer> get_servers() = 0;
    virtual std::optional<GameServer> get_server(Id id) = 0;
    virtual std::optional<GameServer> get_server_by_fingerprint(std::string_view fingerprint) = 0;
    // Writes the whole record. To change a stored one use change_server().
    virtual Id save_server(const GameServer& server) = 0;
    // Atomically reads the record, applies the function and writes it back; false if there is no
    // such record. The function must not call the store and may be retried with a fresh record. The
    // same applies to change_hub() and change_bug_job().
    virtual bool change_server(Id id, const std::function<void(GameServer&)>& change) = 0;
    // Stamps last_seen unless the new status is "offline".
    virtual void update_server_status(Id id, std::string_view status,
                                      std::optional<std::string_view> current_map,
                                      std::int32_t player_count, std::int32_t max_clients) = 0;
    virtual void set_server_update_channel(Id id, std::string_view channel) = 0;
    virtual void set_server_update_interval(Id id, std::int64_t seconds) = 0;
    virtual void set_server_update_enabled(Id id, bool enabled) = 0;
    virtual void delete_server(Id id) = 0;
    virtual std::vector<Hub> get_hubs() = 0;
    virtual std::optional<Hub> get_hub(Id id) = 0;
    virtual std::optional<Hub> get_hub_by_fingerprint(std::string_view fingerprint) = 0;
    virtual Id save_hub(const Hub& hub) = 0;
    virtual bool change_hub(Id id, const std::function<void(Hub&)>& change) = 0;
    virtual void set_hub_update_channel(Id id, std::string_view channel) = 0;
    virtual void set_hub_update_interval(Id id, std::int64_t seconds) = 0;
    virtual void set_hub_update_enabled(Id id, bool enabled) = 0;
    virtual void delete_hub(Id id) = 0;
    virtual void upsert_host_info(const HubHostInfo& info) = 0;
    virtual std::optional<HubHostInfo> get_host_info(Id hub_id) = 0;
    virtual void record_host_metric(const HubMetricSample& sample) = 0;
    virtual std::vector<HubMetricSample> get_host_metrics(Id hub_id, Time since) = 0;
    virtual std::uint64_t prune_host_metrics(Time older_than) = 0;
    virtual std::vector<GameServer> list_clients_for_hub(Id hub_id) = 0;

    // What bots push to the master
    // The id of the player with that GUID, who is created under the name if there is none.
    virtual Id ensure_client(std::string_view guid, std::string_view name) = 0;
    // Each of these two is one transaction and creates the players of new GUIDs. An item that the
    // database refuses is returned and does not undo the others.
    virtual std::vector<PushFailure> save_pushed_chat(const std::vector<PushedChatLine>& lines) = 0;
    // The group bits are kept for get_server_known_users() only; the player's record keeps its own.
    virtual std::vector<PushFailure> save_pushed_players(
        Id server_id, const std::vector<PushedPlayer>& players) = 0;

    // Sync queue
    virtual Id enqueue_sync(std::string_view entity_type, std::optional<Id> entity_id,
                            std::string_view action, std::string_view payload,
                            std::optional<Id> server_id) = 0;
    // One row per payload, without entity id and server id, in one transaction.
    virtual void enqueue_sync_batch(std::string_view entity_type, std::string_view action,
                                    const std::vector<std::string>& payloads) = 0;
    virtual std::vector<SyncQueueEntry> dequeue_sync(std::int32_t limit) = 0;
    virtual void mark_synced(const std::vector<Id>& ids) = 0;
    virtual void retry_sync(Id id) = 0;
    virtual std::uint64_t prune_synced(std::uint32_t older_than_days) = 0;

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
    virtual Id create_bug_report(const BugReport& report) = 0;
    virtual std::optional<BugReport> get_bug_report(Id id) = 0;
    virtual std::vector<BugReport> list_bug_reports(std::optional<std::string_view> status,
                                                    std::uint32_t limit, std::uint32_t offset) = 0;
    virtual void update_bug_report(const BugReport& report) = 0;
    virtual bool change_bug_report(Id id, const std::function<void(BugReport&)>& change) = 0;
    virtual void delete_bug_report(Id id) = 0;
    virtual std::int64_t count_recent_bug_reports_by_ip(std::string_view ip, Time since) = 0;
    virtual Id create_bug_job(const BugJob& job) = 0;
    virtual std::optional<BugJob> get_bug_job(Id id) = 0;
    virtual std::vector<BugJob> list_bug_jobs(std::optional<Id> bug_report_id, std::uint32_t limit,
                                              std::uint32_t offset) = 0;
    virtual std::vector<BugJob> list_unfinished_bug_jobs() = 0;
    virtual void update_bug_job(const BugJob& job) = 0;  // leaves the log as it is
    virtual bool change_bug_job(Id id, const std::function<void(BugJob&)>& change) = 0;
    virtual void append_bug_job_log(Id id, std::string_view text) = 0;
    virtual void set_bug_job_status(Id id, std::string_view status,
                                    std::optional<std::string_view> error) = 0;
};

}  // namespace qv
