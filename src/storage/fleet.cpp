#include "model/fleet.h"
#include "storage/records.h"
#include "storage/sql_storage.h"

namespace qv {

using sql::columns_of;
using sql::select;

std::vector<GameServer> SqlStorage::get_servers() {
    return database_.all<GameServer>(select<GameServer>("ORDER BY name, id"));
}

std::optional<GameServer> SqlStorage::get_server(Id id) {
    return database_.one<GameServer>(select<GameServer>("WHERE id = ?"), id);
}

std::optional<GameServer> SqlStorage::get_server_by_fingerprint(std::string_view fingerprint) {
    return database_.one<GameServer>(
        select<GameServer>("WHERE cert_fingerprint = ? ORDER BY id LIMIT 1"), fingerprint);
}

std::vector<GameServer> SqlStorage::list_clients_for_hub(Id hub_id) {
    return database_.all<GameServer>(select<GameServer>("WHERE hub_id = ? ORDER BY name, id"),
                                     hub_id);
}

sql::Columns SqlStorage::server_columns(const GameServer& server) const {
    sql::Columns columns = columns_of(server, {"id", "last_seen", "created_at", "updated_at"});
    columns.push_back({"last_seen", timestamp_value(server.last_seen)});
    return columns;
}

Storage::Id SqlStorage::save_server(const GameServer& server) {
    return save("servers", server.id, server_columns(server));
}

bool SqlStorage::change_server(Id id, const std::function<void(GameServer&)>& change) {
    return change_record<GameServer>(
        id, change, [this](const GameServer& server) { return server_columns(server); });
}

void SqlStorage::update_server_status(Id id, std::string_view status,
                                      std::optional<std::string_view> current_map,
                                      std::int32_t player_count, std::int32_t max_clients) {
    const Time at = now();
    const auto seen = status == "offline" ? std::nullopt : std::optional(at);
    database_.grouped_transaction([&](sql::Connection& db) {
        db.update("servers",
                  {{"status", status},
                   {"current_map", current_map},
                   {"player_count", player_count},
                   {"max_clients", max_clients},
                   {"last_seen", seen, sql::Existing::Replace, "COALESCE(?, last_seen)"},
                   {"updated_at", at}},
                  id);
    });
}

void SqlStorage::set_server_update_channel(Id id, std::string_view channel) {
    database_.update("servers", {{"update_channel", channel}, {"updated_at", now()}}, id);
}

void SqlStorage::set_server_update_interval(Id id, std::int64_t seconds) {
    database_.update("servers", {{"update_interval", seconds}, {"updated_at", now()}}, id);
}

void SqlStorage::set_server_update_enabled(Id id, bool enabled) {
    database_.update("servers", {{"update_enabled", enabled}, {"updated_at", now()}}, id);
}

void SqlStorage::delete_server(Id id) {
    database_.transaction([&](sql::Connection& db) {
        // The server's history is kept, detached from the server.
        for (const std::string_view table :
             {"penalties", "chat_messages", "audit_log", "map_configs", "xlr_playerstats",
              "xlr_weaponstats", "xlr_mapstats"}) {
            db.execute(fmt::format("UPDATE {} SET server_id = NULL WHERE server_id = ?", table),
                       id);
        }
        db.execute("DELETE FROM pushed_rights WHERE server_id = ?", id);
        db.execute("DELETE FROM last_pushed_chat WHERE server_id = ?", id);
        db.execute("DELETE FROM servers WHERE id = ?", id);
    });
}

std::vector<Hub> SqlStorage::get_hubs() {
    return database_.all<Hub>(select<Hub>("ORDER BY name, id"));
}

std::optional<Hub> SqlStorage::get_hub(Id id) {
    return database_.one<Hub>(select<Hub>("WHERE id = ?"), id);
}

std::optional<Hub> SqlStorage::get_hub_by_fingerprint(std::string_view fingerprint) {
    return database_.one<Hub>(select<Hub>("WHERE cert_fingerprint = ?"), fingerprint);
}

sql::Columns SqlStorage::hub_columns(const Hub& hub) const {
    sql::Columns columns = columns_of(hub, {"id", "last_seen", "created_at", "updated_at"});
    columns.push_back({"last_seen", timestamp_value(hub.last_seen)});
    return columns;
}

Storage::Id SqlStorage::save_hub(const Hub& hub) {
    return save("hubs", hub.id, hub_columns(hub));
}

bool SqlStorage::change_hub(Id id, const std::function<void(Hub&)>& change) {
    return change_record<Hub>(id, change, [this](const Hub& hub) { return hub_columns(hub); });
}

void SqlStorage::set_hub_update_channel(Id id, std::string_view channel) {
    database_.update("hubs", {{"update_channel", channel}, {"updated_at", now()}}, id);
}

void SqlStorage::set_hub_update_interval(Id id, std::int64_t seconds) {
    database_.update("hubs", {{"update_interval", seconds}, {"updated_at", now()}}, id);
}

void SqlStorage::set_hub_update_enabled(Id id, bool enabled) {
    database_.update("hubs", {{"update_enabled", enabled}, {"updated_at", now()}}, id);
}

void SqlStorage::delete_hub(Id id) {
    database_.transaction([&](sql::Connection& db) {
        db.execute("UPDATE servers SET hub_id = NULL WHERE hub_id = ?", id);
        db.execute("DELETE FROM hubs WHERE id = ?", id);
    });
}

void SqlStorage::upsert_host_info(const HubHostInfo& info) {
    sql::Columns columns = columns_of(info, {"hub_id", "updated_at"});
    columns.push_back({"hub_id", info.hub_id, sql::Existing::Key});
    columns.push_back({"updated_at", now()});
    database_.upsert("hub_host_info", columns);
}

std::optional<HubHostInfo> SqlStorage::get_host_info(Id hub_id) {
    return database_.one<HubHostInfo>(select<HubHostInfo>("WHERE hub_id = ?"), hub_id);
}

void SqlStorage::record_host_metric(const HubMetricSample& sample) {
    sql::Columns columns = columns_of(sample, {"ts"});
    columns.push_back({"ts", timestamp_value(sample.ts)});
    database_.grouped_transaction(
        [&](sql::Connection& db) { db.insert("hub_host_metrics", columns); });
}

std::vector<HubMetricSample> SqlStorage::get_host_metrics(Id hub_id, Time since) {
    return database_.all<HubMetricSample>(
        select<HubMetricSample>("WHERE hub_id = ? AND ts >= ? ORDER BY ts, id"), hub_id,
        timestamp_value(since));
}

std::uint64_t SqlStorage::prune_host_metrics(Time older_than) {
    return database_.execute("DELETE FROM hub_host_metrics WHERE ts < ?",
                             timestamp_value(older_than));
}

}  // namespace qv
