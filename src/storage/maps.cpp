#include "model/maps.h"
#include "base/text.h"
#include "storage/queries.h"
#include "storage/seeds.h"

namespace qv {

using sql::columns_of;
using sql::select;
using enum sql::Existing;

std::vector<MapConfig> Storage::get_map_configs() {
    return database_.all<MapConfig>(select<MapConfig>("ORDER BY map_name"));
}

std::optional<MapConfig> Storage::get_map_config(std::string_view map_name) {
    return database_.one<MapConfig>(select<MapConfig>("WHERE map_name = ?"), map_name);
}

std::optional<MapConfig> Storage::get_map_config_by_id(Id id) {
    return database_.one<MapConfig>(select<MapConfig>("WHERE id = ?"), id);
}

Storage::Id Storage::save_map_config(const MapConfig& config) {
    return save_record(database_, "map_configs", config.id,
                       columns_of(config, {"id", "created_at", "updated_at"}));
}

void Storage::delete_map_config(Id id) {
    database_.execute("DELETE FROM map_configs WHERE id = ?", id);
}

MapConfig Storage::ensure_map_config(std::string_view map_name) {
    return database_.write([&](sql::Connection& db) {
        const auto stored = [&] {
            return db.one<MapConfig>(select<MapConfig>("WHERE map_name = ?"), map_name);
        };
        if (auto config = stored()) return *std::move(config);

        MapConfig config;
        config.map_name = map_name;
        config.source = "auto";
        const StockMap* map = stock_map(map_name);
        const auto settings =
            db.one<MapConfigDefault>(select<MapConfigDefault>("WHERE map_name = ?"), map_name);
        if (settings) {
            config.gametype = settings->gametype;
            config.supported_gametypes = settings->supported_gametypes;
            if (settings->default_gametype != "")
                config.default_gametype = settings->default_gametype;
            // Unlike the built-in game types, these are somebody's choice.
            if (!map || config.gametype != map->gametype ||
                config.supported_gametypes != map->supported_gametypes)
                config.source = "default_seed";
        } else if (map) {
            config.gametype = map->gametype;
            config.supported_gametypes = map->supported_gametypes;
            config.default_gametype = map->gametype;
        }
        // If another process stores the map's settings concurrently, its row wins.
        sql::Columns columns = columns_of(config, {"id"});
        for (sql::Column& column : columns) column.existing = Keep;
        db.upsert("map_configs", columns);
        return found(stored());
    });
}

std::vector<MapConfigDefault> Storage::get_map_config_defaults() {
    return database_.all<MapConfigDefault>(select<MapConfigDefault>("ORDER BY map_name"));
}

std::optional<MapConfigDefault> Storage::get_map_config_default(std::string_view map_name) {
    return database_.one<MapConfigDefault>(select<MapConfigDefault>("WHERE map_name = ?"),
                                           map_name);
}

void Storage::save_map_config_default(const MapConfigDefault& settings) {
    const Time at = now();
    sql::Columns columns = columns_of(settings, {"map_name", "created_at", "updated_at"});
    columns.push_back({"map_name", settings.map_name, Key});
    columns.push_back({"created_at", at, Keep});
    columns.push_back({"updated_at", at});
    database_.upsert("map_config_defaults", columns);
}

void Storage::delete_map_config_default(std::string_view map_name) {
    database_.execute("DELETE FROM map_config_defaults WHERE map_name = ?", map_name);
}

std::uint64_t Storage::upsert_map_repo_entries(const std::vector<MapRepoEntry>& entries) {
    database_.transaction([&](sql::Connection& db) {
        for (const MapRepoEntry& entry : entries) {
            sql::Columns columns = columns_of(entry, {"filename"});
            columns.push_back({"filename", entry.filename, Key});
            db.upsert("map_repo_entries", columns);
        }
    });
    return entries.size();
}

Page<MapRepoEntry> Storage::search_map_repo(std::string_view query, std::uint32_t limit,
                                            std::uint32_t offset) {
    std::string matches;
    std::vector<sql::Value> values;
    if (!trim(query).empty()) {
        matches = "WHERE LOWER(filename) LIKE ? ";
        values.emplace_back(like_pattern(lower(query)));
    }
    return database_.read([&](sql::Connection& db) {
        Page<MapRepoEntry> page;
        page.total =
            db.rows<std::int64_t>("SELECT COUNT(*) FROM map_repo_entries " + matches, values)[0];
        values.emplace_back(limit);
        values.emplace_back(offset);
        page.rows = db.rows<MapRepoEntry>(
            select<MapRepoEntry>(matches + "ORDER BY filename LIMIT ? OFFSET ?"), values);
        return page;
    });
}

std::optional<MapRepoEntry> Storage::get_map_repo_entry(std::string_view filename) {
    return database_.one<MapRepoEntry>(select<MapRepoEntry>("WHERE filename = ?"), filename);
}

std::uint64_t Storage::prune_map_repo_entries(Time older_than) {
    return database_.execute("DELETE FROM map_repo_entries WHERE last_seen_at < ?", older_than);
}

std::int64_t Storage::count_map_repo_entries() {
    return database_.one<std::int64_t>("SELECT COUNT(*) FROM map_repo_entries").value_or(0);
}

std::optional<Time> Storage::latest_map_repo_refresh() {
    return database_.one<std::optional<Time>>("SELECT MAX(last_seen_at) FROM map_repo_entries")
        .value_or(std::nullopt);
}

std::int64_t Storage::replace_server_maps(Id server_id, const std::vector<InstalledMap>& maps,
                                          Time seen_at) {
    std::int64_t count = 0;
    database_.grouped_transaction([&](sql::Connection& db) {
        for (const InstalledMap& map : maps) {
            db.upsert("server_maps", {{"server_id", server_id, Key},
                                      {"map_name", map.map_name, Key},
                                      {"pk3_filename", map.pk3_filename, KeepIfAbsent},
                                      {"first_seen_at", seen_at, Keep},
                                      {"last_seen_at", seen_at},
                                      {"pending_restart", false}});
        }
        db.execute(
            "DELETE FROM server_maps WHERE server_id = ? AND last_seen_at < ? AND "
            "pending_restart = 0",
            server_id, seen_at);
        count =
            db.one<std::int64_t>("SELECT COUNT(*) FROM server_maps WHERE server_id = ?", server_id)
                .value_or(0);
    });
    return count;
}

void Storage::mark_server_map_pending(Id server_id, std::string_view map_name,
                                      std::optional<std::string_view> pk3_filename, Time at) {
    database_.upsert("server_maps", {{"server_id", server_id, Key},
                                     {"map_name", map_name, Key},
                                     {"pk3_filename", pk3_filename, KeepIfAbsent},
                                     {"first_seen_at", at, Keep},
                                     {"last_seen_at", at},
                                     {"pending_restart", true}});
}

std::vector<ServerMap> Storage::list_server_maps(Id server_id) {
    return database_.all<ServerMap>(select<ServerMap>("WHERE server_id = ? ORDER BY map_name"),
                                    server_id);
}

std::optional<ServerMapScanStatus> Storage::get_server_map_scan(Id server_id) {
    return database_.one<ServerMapScanStatus>(select<ServerMapScanStatus>("WHERE server_id = ?"),
                                              server_id);
}

void Storage::record_server_map_scan(Id server_id, bool ok, std::optional<std::string_view> error,
                                     std::int64_t map_count, Time at) {
    database_.grouped_transaction([&](sql::Connection& db) {
        db.upsert("server_map_scans", {{"server_id", server_id, Key},
                                       {"last_scan_at", at},
                                       {"last_scan_ok", ok},
                                       {"last_scan_error", error},
                                       {"map_count", map_count}});
    });
}

void Storage::delete_server_maps(Id server_id) {
    database_.transaction([&](sql::Connection& db) {
        db.execute("DELETE FROM server_maps WHERE server_id = ?", server_id);
        db.execute("DELETE FROM server_map_scans WHERE server_id = ?", server_id);
    });
}

}  // namespace qv
