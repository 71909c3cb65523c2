#pragma once

#include <string_view>

#include "model/accounts.h"
#include "model/alias.h"
#include "model/bugs.h"
#include "model/chat.h"
#include "model/fleet.h"
#include "model/group.h"
#include "model/maps.h"
#include "model/player_groups.h"
#include "storage/sql/columns.h"
#include "storage/storage.h"

// Which table holds which records.
namespace qv::sql {

template <>
struct Stored<Client> {
    static constexpr auto fields() {
        using Self = Client;
        return record::field_list(QV_FIELD(id), QV_FIELD(guid), QV_FIELD(pbid), QV_FIELD(name),
                                  QV_FIELD(ip), QV_FIELD(greeting), QV_FIELD(login),
                                  QV_FIELD(password), QV_FIELD(group_bits), QV_FIELD(auto_login),
                                  QV_FIELD(time_add), QV_FIELD(time_edit), QV_FIELD(last_visit),
                                  QV_FIELD(auth));
    }
};

template <>
inline Client read_row<Client>(Statement& row) {
    auto client = read_record<Client>(row);
    if (client.ip) client.ip = ip_address(*client.ip);
    return client;
}

template <>
inline constexpr std::string_view table_of<Client> = "clients";
template <>
inline constexpr std::string_view table_of<Alias> = "aliases";
template <>
inline constexpr std::string_view table_of<Group> = "`groups`";
template <>
inline constexpr std::string_view table_of<Penalty> = "penalties";
template <>
inline constexpr std::string_view table_of<AdminUser> = "admin_users";
template <>
inline constexpr std::string_view table_of<AuditEntry> = "audit_log";
template <>
inline constexpr std::string_view table_of<AdminNote> = "admin_notes";
template <>
inline constexpr std::string_view table_of<ChatMessage> = "chat_messages";
template <>
inline constexpr std::string_view table_of<VoteRecord> = "vote_history";
template <>
inline constexpr std::string_view table_of<MapConfig> = "map_configs";
template <>
inline constexpr std::string_view table_of<MapConfigDefault> = "map_config_defaults";
template <>
inline constexpr std::string_view table_of<MapRepoEntry> = "map_repo_entries";
template <>
inline constexpr std::string_view table_of<ServerMap> = "server_maps";
template <>
inline constexpr std::string_view table_of<ServerMapScanStatus> = "server_map_scans";
template <>
inline constexpr std::string_view table_of<GameServer> = "servers";
template <>
inline constexpr std::string_view table_of<Hub> = "hubs";
template <>
inline constexpr std::string_view table_of<HubHostInfo> = "hub_host_info";
template <>
inline constexpr std::string_view table_of<HubMetricSample> = "hub_host_metrics";
template <>
inline constexpr std::string_view table_of<SyncQueueEntry> = "sync_queue";
template <>
inline constexpr std::string_view table_of<PlayerGroup> = "player_groups";
template <>
inline constexpr std::string_view table_of<BugReport> = "bug_reports";
template <>
inline constexpr std::string_view table_of<BugJob> = "bug_jobs";

}  // namespace qv::sql
