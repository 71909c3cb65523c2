#include <optional>
#include <string>
#include <variant>

#include "base/log.h"
#include "mapscan/remote_scan.h"
#include "model/maps.h"
#include "web/fleet.h"
#include "web/route.h"
#include "web/server_maps.h"

namespace qv::web {
namespace {

using namespace std::chrono_literals;

MapRepoEntry find_repo_entry(const Call& call, const std::string& filename) try {
    const auto entry = call.storage().get_map_repo_entry(filename);
    if (!entry) throw CommandFailure(404, "'{}' not found in map repo cache", filename);
    return *entry;
} catch (const StorageError& error) {
    throw CommandFailure(500, "Storage error: {}", error.what());
}

Response server_maps(const Call& call) {
    const auto id = call.id();
    const auto server = find_server(call, id);
    Json overview = map_overview(call, id);
    overview["current_map"] = server ? or_null(server->current_map) : Json();
    return json(overview);
}

Response server_maps_refresh(const Call& call) try {
    const auto id = call.id();
    if (call.master() == nullptr) throw CommandFailure(503, "Master sync channel not available");
    const auto permit = bot_wait_permit(call, id);
    const std::int64_t count = mapscan::scan_remote_server(*call.master(), id, call.request.stop);
    return json({{"map_count", count}, {"ok", true}});
} catch (const mapscan::ScanError& error) {
    throw CommandFailure(502, error.what());
} catch (const sync::NoAnswer& error) {
    throw CommandFailure(502, error.what());  // as for a scan that timed out
}

Response server_missing_maps(const Call& call) {
    const ManagedBot bot(call);
    const auto body = call.body<MissingMapsBody>();

    const sync::ClientResponse answer = bot.ask(sync::request::ListMaps{}, 30s);
    const auto* installed = std::get_if<sync::response::MapList>(&answer);
    if (installed == nullptr) {
        return json(
            {{"error", "Unexpected response from client"}, {"response", record::to_value(answer)}},
            502);
    }
    return json({{"missing", find_missing_maps(call, bot.id(), body.maps, installed->maps)}});
}

Response server_import_map(const Call& call) {
    const ManagedBot bot(call);
    const auto body = call.body<ImportMapBody>();
    const auto& repository = call.app.config.map_repo;
    if (!repository.enabled) throw CommandFailure(400, "map_repo is disabled in config");
    const MapRepoEntry entry = find_repo_entry(call, body.filename);

    log::info("Import map onto server",
              {{"server_id", bot.id()}, {"filename", entry.filename}, {"url", entry.source_url}});
    const sync::ClientResponse answer = bot.ask(
        sync::request::DownloadMapPk3{entry.source_url, entry.filename, repository.sources}, 600s);
    if (std::holds_alternative<sync::response::MapDownloaded>(answer)) {
        record_imported_map(call, bot.id(), entry.filename);
    }
    return json(record::to_value(answer));
}

Response server_get_mapcycle(const Call& call) {
    return ManagedBot(call).relay(sync::request::GetMapcycle{}, 15s);
}

Response server_set_mapcycle(const Call& call) {
    return ManagedBot(call).relay(call.body<sync::request::SetMapcycle>(), 15s);
}

Response server_list_map_configs(const Call& call) {
    return hide_commands(call, ManagedBot(call).relay(sync::request::ListMapConfigs{}, 15s));
}

Response server_save_map_config(const Call& call) {
    const ManagedBot bot(call);
    sync::request::SaveMapConfig request;
    request.config = call.body<Json>();
    return bot.relay(std::move(request), 15s);
}

Response server_delete_map_config(const Call& call) {
    return ManagedBot(call).relay(
        sync::request::DeleteMapConfig{call.path.integer("map_config_id")}, 15s);
}

Response server_ensure_map_config(const Call& call) {
    return hide_commands(
        call,
        ManagedBot(call).relay(sync::request::EnsureMapConfig{call.path.text("map_name")}, 15s));
}

Response server_apply_map_config(const Call& call) {
    return ManagedBot(call).relay(sync::request::ApplyMapConfig{call.path.text("map_name")}, 30s);
}

Response server_reset_map_config(const Call& call) {
    return ManagedBot(call).relay(sync::request::ResetMapConfig{call.path.text("map_name")}, 15s);
}

}  // namespace

RouteTable managed_map_routes() {
    using enum Guard;
    static constexpr Route routes[] = {
        {"GET", "/servers/:id/maps", AuthUser, server_maps, "The installed maps and the last scan"},
        {"POST", "/servers/:id/maps/refresh", AuthUser, server_maps_refresh,
         "Scan the installed maps now"},
        {"POST", "/servers/:id/maps/missing", AuthUser, server_missing_maps,
         "Which maps are not installed"},
        {"POST", "/servers/:id/maps/import", AdminOnly, server_import_map,
         "Download a map from a repository"},
        {"GET", "/servers/:id/mapcycle", AuthUser, server_get_mapcycle, "Read the map cycle"},
        {"PUT", "/servers/:id/mapcycle", AdminOnly, server_set_mapcycle, "Replace the map cycle"},
        {"GET", "/servers/:id/map-configs", AuthUser, server_list_map_configs,
         "List the map configurations"},
        {"POST", "/servers/:id/map-configs", AdminOnly, server_save_map_config,
         "Save a map configuration"},
        {"PUT", "/servers/:id/map-configs", AdminOnly, server_save_map_config,
         "Save a map configuration"},
        {"DELETE", "/servers/:id/map-configs/:map_config_id", AdminOnly, server_delete_map_config,
         "Delete a map configuration"},
        {"GET", "/servers/:id/map-configs/by-name/:map_name", AuthUser, server_ensure_map_config,
         "A map's configuration, created from its defaults if there is none"},
        {"POST", "/servers/:id/map-configs/by-name/:map_name/apply", AdminOnly,
         server_apply_map_config, "Apply a map's configuration to the running game"},
        {"POST", "/servers/:id/map-configs/by-name/:map_name/reset", AdminOnly,
         server_reset_map_config, "Reset a map's configuration to its defaults"},
    };
    return routes;
}

}  // namespace qv::web
