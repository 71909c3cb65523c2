#include "model/fleet.h"
#include "storage/queries.h"

namespace qv {

using sql::columns_of;
using sql::select;

namespace {

// Of a game server or a hub.
template <class T>
sql::Columns fleet_columns(const T& record, sql::Value last_seen) {
    sql::Columns columns = columns_of(record, {"id", "last_seen", "created_at", "updated_at"});
    columns.push_back({"last_seen", std::move(last_seen)});
    return columns;
}

}  // namespace

std::vector<GameServer> Storage::get_servers() {
    return database_.all<GameServer>(select<GameServer>("ORDER BY name, id"));
}

std::optional<GameServer> Storage::get_server(Id id) {
    return database_.one<GameServer>(select<GameServer>("WHERE id = ?"), id);
}

std::optional<GameServer> Storage::get_server_by_fingerprint(std::string_view fingerprint) {
    return database_.one<GameServer>(
        select<GameServer>("WHERE cert_fingerprint = ? ORDER BY id LIMIT 1"), fingerprint);
}

std::vector<GameServer> Storage::list_clients_for_hub(Id hub_id) {
    return database_.all<GameServer>(select<GameServer>("WHERE hub_id = ? ORDER BY name, id"),
                                     hub_id);
}

Storage::Id Storage::save_server(const GameServer& server) {
    return save_record(database_, "servers", server.id,
                       fleet_columns(server, timestamp_value(server.last_seen)));
}

bool Storage::change_server(Id id, const std::function<void(GameServer&)>& change) {
    return change_record<GameServer>(database_, id, change, [this](const GameServer& server) {
        return fleet_columns(server, timestamp_value(server.last_seen));
    });
}

void Storage::update_server_status(Id id, std::string_view status,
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

void Storage::set_server_update_channel(Id id, std::string_view channel) {
    database_.update("servers", {{"update_channel", channel}, {"updated_at", now()}}, id);
}

void Storage::set_server_update_interval(Id id, std::int64_t seconds) {
    database_.update("servers", {{"update_interval", seconds}, {"updated_at", now()}}, id);
}

void Storage::set_server_update_enabled(Id id, bool enabled) {
    database_.update("servers", {{"update_enabled", enabled}, {"updated_at", now()}}, id);
}

void Storage::delete_server(Id id) {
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

std::vector<Hub> Storage::get_hubs() {
    return database_.all<Hub>(select<Hub>("ORDER BY name, id"));
}

std::optional<Hub> Storage::get_hub(Id id) {
    return database_.one<Hub>(select<Hub>("WHERE id = ?"), id);
}

std::optional<Hub> Storage::get_hub_by_fingerprint(std::string_view fingerprint) {
    return database_.one<Hub>(select<Hub>("WHERE cert_fingerprint = ?"), fingerprint);
}

Storage::Id Storage::save_hub(const Hub& hub) {
    return save_record(database_, "hubs", hub.id,
                       fleet_columns(hub, timestamp_value(hub.last_seen)));
}

bool Storage::change_hub(Id id, const std::function<void(Hub&)>& change) {
    return change_record<Hub>(database_, id, change, [this](const Hub& hub) {
        return fleet_columns(hub, timestamp_value(hub.last_seen));
    });
}

void Storage::set_hub_update_channel(Id id, std::string_view channel) {
    database_.update("hubs", {{"update_channel", channel}, {"updated_at", now()}}, id);
}

void Storage::set_hub_update_interval(Id id, std::int64_t seconds) {
    database_.update("hubs", {{"update_interval", seconds}, {"updated_at", now()}}, id);
}

void Storage::set_hub_update_enabled(Id id, bool enabled) {
    database_.update("hubs", {{"update_enabled", enabled}, {"updated_at", now()}}, id);
}

void Storage::delete_hub(Id id) {
    database_.transaction([&](sql::Connection& db) {
        db.execute("UPDATE servers SET hub_id = NULL WHERE hub_id = ?", id);
        db.execute("DELETE FROM hubs WHERE id = ?", id);
    });
}

void Storage::upsert_host_info(const HubHostInfo& info) {
    sql::Columns columns = columns_of(info, {"hub_id", "updated_at"});
    columns.push_back({"hub_id", info.hub_id, sql::Existing::Key});
    columns.push_back({"updated_at", now()});
    database_.upsert("hub_host_info", columns);
}

std::optional<HubHostInfo> Storage::get_host_info(Id hub_id) {
    return database_.one<HubHostInfo>(select<HubHostInfo>("WHERE hub_id = ?"), hub_id);
}

void Storage::record_host_metric(const HubMetricSample& sample) {
    sql::Columns columns = columns_of(sample, {"ts"});
    columns.push_back({"ts", timestamp_value(sample.ts)});
    database_.grouped_transaction(
        [&](sql::Connection& db) { db.insert("hub_host_metrics", columns); });
}

std::vector<HubMetricSample> Storage::get_host_metrics(Id hub_id, Time since) {
    return database_.all<HubMetricSample>(
        select<HubMetricSample>("WHERE hub_id = ? AND ts >= ? ORDER BY ts, id"), hub_id,
        timestamp_value(since));
}

std::uint64_t Storage::prune_host_metrics(Time older_than) {
    return database_.execute("DELETE FROM hub_host_metrics WHERE ts < ?",
                             timestamp_value(older_than));
}

}  // namespace qv
