#pragma once

#include <functional>
#include <optional>
#include <string_view>
#include <utility>
#include <vector>

#include "storage/sql/database.h"
#include "storage/storage.h"

namespace qv {

// The operations whose SQL both databases understand. Each area has its own file: players,
// penalties, accounts, chat, statistics, maps, fleet, sync_queue, bugs.
class SqlStorage : public Storage {
public:
    void shutdown() override;

    // Players
    std::optional<Client> get_client(Id id) override;
    std::optional<Client> get_client_by_guid(std::string_view guid) override;
    std::vector<Client> find_clients(std::string_view query) override;
    std::vector<Client> find_clients_by_name_or_whole_guid(std::string_view query) override;
    std::vector<Client> find_clients_by_alias(std::string_view query) override;
    Page<Client> list_clients(std::uint32_t limit, std::uint32_t offset,
                              std::optional<std::string_view> search, std::string_view sort_by,
                              std::string_view order) override;
    std::int64_t get_client_count_by_level(std::uint32_t level) override;
    Id save_client(const Client& client) override;
    void save_client_sighting(const Client& client) override;
    void set_client_group_bits(Id client_id, std::uint64_t group_bits) override;
    void set_client_greeting(Id client_id, std::string_view greeting) override;
    bool claim_ownership(Id client_id) override;
    void save_alias(Id client_id, std::string_view alias) override;
    std::vector<Alias> get_aliases(Id client_id) override;
    std::vector<Group> get_groups() override;
    std::optional<Group> get_group(Id id) override;

    // Penalties
    std::vector<Penalty> get_penalties(Id client_id, std::optional<PenaltyType> type) override;
    std::optional<Penalty> get_last_penalty(Id client_id, PenaltyType type) override;
    std::vector<Penalty> get_last_bans(std::uint32_t limit) override;
    std::vector<Penalty> get_penalties_by_server(Id server_id, std::uint32_t limit) override;
    std::int64_t count_penalties(Id client_id, PenaltyType type) override;
    Id save_penalty(const Penalty& penalty) override;
    void disable_penalties(Id client_id, PenaltyType type) override;
    bool disable_last_penalty(Id client_id, PenaltyType type) override;
    std::uint64_t disable_all_penalties_of_type(Id client_id, PenaltyType type) override;

    // Web accounts
    std::optional<AdminUser> get_admin_user(std::string_view username) override;
    std::optional<AdminUser> get_admin_user_by_id(Id id) override;
    std::vector<AdminUser> get_admin_users() override;
    Id save_admin_user(const AdminUser& user) override;
    void update_admin_user(Id id, std::optional<std::string_view> password_hash,
                           std::optional<std::string_view> role) override;
    void delete_admin_user(Id id) override;
    Id save_audit_entry(const AuditEntry& entry) override;
    std::vector<AuditEntry> get_audit_log(std::uint32_t limit, std::uint32_t offset) override;
    std::vector<AuditEntry> get_audit_log_by_server(Id server_id, std::uint32_t limit,
                                                    std::uint32_t offset) override;
    std::optional<AdminNote> get_admin_note(Id admin_user_id) override;
    void save_admin_note(Id admin_user_id, std::string_view content) override;

    // Chat, votes, statistics
    Id save_chat_message(const ChatMessage& message) override;
    std::vector<ChatMessage> search_chat_messages(std::optional<std::string_view> query,
                                                  std::optional<Id> client_id, std::uint32_t limit,
                                                  std::optional<Id> before_id) override;
    std::vector<ChatMessage> get_chat_messages_by_server(Id server_id, std::uint32_t limit,
                                                         std::optional<Id> before_id) override;
    Id save_vote(const VoteRecord& vote) override;
    std::vector<VoteRecord> get_recent_votes(std::uint32_t limit) override;
    DashboardSummary get_dashboard_summary() override;
    std::vector<Json> get_xlr_leaderboard(std::uint32_t limit, std::uint32_t offset) override;
    std::optional<Json> get_xlr_player_stats(Id client_id) override;
    std::vector<Json> get_xlr_weapon_stats(std::optional<Id> client_id) override;
    std::vector<Json> get_xlr_map_stats() override;

    // Maps
    std::vector<MapConfig> get_map_configs() override;
    std::optional<MapConfig> get_map_config(std::string_view map_name) override;
    std::optional<MapConfig> get_map_config_by_id(Id id) override;
    Id save_map_config(const MapConfig& config) override;
    void delete_map_config(Id id) override;
    MapConfig ensure_map_config(std::string_view map_name) override;
    std::vector<MapConfigDefault> get_map_config_defaults() override;
    std::optional<MapConfigDefault> get_map_config_default(std::string_view map_name) override;
    void save_map_config_default(const MapConfigDefault& settings) override;
    void delete_map_config_default(std::string_view map_name) override;
    std::uint64_t upsert_map_repo_entries(const std::vector<MapRepoEntry>& entries) override;
    Page<MapRepoEntry> search_map_repo(std::string_view query, std::uint32_t limit,
                                       std::uint32_t offset) override;
    std::optional<MapRepoEntry> get_map_repo_entry(std::string_view filename) override;
    std::uint64_t prune_map_repo_entries(Time older_than) override;
    std::int64_t count_map_repo_entries() override;
    std::optional<Time> latest_map_repo_refresh() override;
    std::int64_t replace_server_maps(Id server_id, const std::vector<InstalledMap>& maps,
                                     Time seen_at) override;
    void mark_server_map_pending(Id server_id, std::string_view map_name,
                                 std::optional<std::string_view> pk3_filename, Time at) override;
    std::vector<ServerMap> list_server_maps(Id server_id) override;
    std::optional<ServerMapScanStatus> get_server_map_scan(Id server_id) override;
    void record_server_map_scan(Id server_id, bool ok, std::optional<std::string_view> error,
                                std::int64_t map_count, Time at) override;
    void delete_server_maps(Id server_id) override;

    // Game servers and hubs
    std::vector<GameServer> get_servers() override;
    std::optional<GameServer> get_server(Id id) override;
    std::optional<GameServer> get_server_by_fingerprint(std::string_view fingerprint) override;
    Id save_server(const GameServer& server) override;
    bool change_server(Id id, const std::function<void(GameServer&)>& change) override;
    void update_server_status(Id id, std::string_view status,
                              std::optional<std::string_view> current_map,
                              std::int32_t player_count, std::int32_t max_clients) override;
    void set_server_update_channel(Id id, std::string_view channel) override;
    void set_server_update_interval(Id id, std::int64_t seconds) override;
    void set_server_update_enabled(Id id, bool enabled) override;
    void delete_server(Id id) override;
    std::vector<Hub> get_hubs() override;
    std::optional<Hub> get_hub(Id id) override;
    std::optional<Hub> get_hub_by_fingerprint(std::string_view fingerprint) override;
    Id save_hub(const Hub& hub) override;
    bool change_hub(Id id, const std::function<void(Hub&)>& change) override;
    void set_hub_update_channel(Id id, std::string_view channel) override;
    void set_hub_update_interval(Id id, std::int64_t seconds) override;
    void set_hub_update_enabled(Id id, bool enabled) override;
    void delete_hub(Id id) override;
    void upsert_host_info(const HubHostInfo& info) override;
    std::optional<HubHostInfo> get_host_info(Id hub_id) override;
    void record_host_metric(const HubMetricSample& sample) override;
    std::vector<HubMetricSample> get_host_metrics(Id hub_id, Time since) override;
    std::uint64_t prune_host_metrics(Time older_than) override;
    std::vector<GameServer> list_clients_for_hub(Id hub_id) override;

    // What bots push to the master
    Id ensure_client(std::string_view guid, std::string_view name) override;
    std::vector<PushFailure> save_pushed_chat(const std::vector<PushedChatLine>& lines) override;
    std::vector<PushFailure> save_pushed_players(Id server_id,
                                                 const std::vector<PushedPlayer>& players) override;

    // Sync queue
    Id enqueue_sync(std::string_view entity_type, std::optional<Id> entity_id,
                    std::string_view action, std::string_view payload,
                    std::optional<Id> server_id) override;
    void enqueue_sync_batch(std::string_view entity_type, std::string_view action,
                            const std::vector<std::string>& payloads) override;
    std::vector<SyncQueueEntry> dequeue_sync(std::int32_t limit) override;
    void mark_synced(const std::vector<Id>& ids) override;
    void retry_sync(Id id) override;
    std::uint64_t prune_synced(std::uint32_t older_than_days) override;

    // Bug tracking
    Id create_bug_report(const BugReport& report) override;
    std::optional<BugReport> get_bug_report(Id id) override;
    std::vector<BugReport> list_bug_reports(std::optional<std::string_view> status,
                                            std::uint32_t limit, std::uint32_t offset) override;
    void update_bug_report(const BugReport& report) override;
    bool change_bug_report(Id id, const std::function<void(BugReport&)>& change) override;
    void delete_bug_report(Id id) override;
    std::int64_t count_recent_bug_reports_by_ip(std::string_view ip, Time since) override;
    Id create_bug_job(const BugJob& job) override;
    std::optional<BugJob> get_bug_job(Id id) override;
    std::vector<BugJob> list_bug_jobs(std::optional<Id> bug_report_id, std::uint32_t limit,
                                      std::uint32_t offset) override;
    std::vector<BugJob> list_unfinished_bug_jobs() override;
    void update_bug_job(const BugJob& job) override;
    bool change_bug_job(Id id, const std::function<void(BugJob&)>& change) override;
    void append_bug_job_log(Id id, std::string_view text) override;
    void set_bug_job_status(Id id, std::string_view status,
                            std::optional<std::string_view> error) override;

protected:
    SqlStorage(sql::Pool::Connect connect, sql::PoolLimits limits)
        : database_(std::move(connect), limits) {}

    // Runs a migration and wraps the message of a failed query in `text`.
    static void migrate(const std::function<void()>& run, fmt::format_string<std::string&> text);

    // Converts a timestamp to this database's column format.
    virtual sql::Value timestamp_value(std::optional<Time> time) const = 0;

    // record_server_client() within a transaction. Does nothing where sightings are not kept.
    virtual void write_server_client(sql::Connection&, Id /*server_id*/, std::string_view /*guid*/,
                                     std::optional<std::string_view> /*name*/,
                                     std::optional<std::string_view> /*ip*/,
                                     std::optional<std::string_view> /*auth*/) {}

    sql::Database database_;

private:
    // Inserts a row whose id is not above 0, otherwise changes the row of that id.
    Id save(std::string_view table, Id id, sql::Columns columns);

    template <class T>
    bool change_record(Id id, const std::function<void(T&)>& change, auto&& columns_of_record) {
        bool exists = false;
        database_.grouped_transaction([&](sql::Connection& db) {
            auto record = db.one<T>(sql::select<T>("WHERE id = ?").append(db.lock_clause()), id);
            exists = record.has_value();
            if (!exists) return;
            change(*record);
            sql::Columns columns = columns_of_record(*record);
            columns.push_back({"updated_at", now()});
            db.update(sql::table_of<T>, columns, id);
        });
        return exists;
    }

    static sql::Columns chat_columns(const ChatMessage& message);
    sql::Columns server_columns(const GameServer& server) const;
    sql::Columns hub_columns(const Hub& hub) const;
};

// The column server_id of a row that belongs to a server; NULL when there is no such server.
sql::Column server_reference(std::optional<Storage::Id> server_id);

// A LIKE pattern that matches any value containing the text.
std::string like_pattern(std::string_view text);

}  // namespace qv
