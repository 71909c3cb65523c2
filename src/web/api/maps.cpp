#include "model/maps.h"

#include "base/log.h"
#include "gamefiles/map_download.h"
#include "mapscan/scan.h"
#include "parsers/urbanterror/replies.h"
#include "rcon/changes.h"
#include "web/game_change.h"
#include "web/route.h"
#include "web/server_maps.h"
#include "web/wait_limiter.h"

namespace qv::web {
namespace {

using mapscan::local_server_id;

// A failed announcement does not stop the map change.
void announce(const BotContext& bot, std::string_view text) try {
    bot.say(text);
} catch (const Error& error) {
    log::warn("Failed to announce the map change", {{"error", error.what()}});
}

Response list_maps(const Call& call) {
    const BotContext& bot = call.bot();
    Json overview = map_overview(call, local_server_id);
    overview["current_map"] = or_null(bot.game.get().map_name);
    return json(overview);
}

Response change_map(const Call& call) {
    const Json body = call.body<Json>();
    const auto map = text_at(body, "map");
    if (!map) throw Failure(400, "Missing 'map' field");
    const auto action = text_at(body, "action");
    if (!action) throw Failure(400, "Missing 'action' field");
    if (!is_map_name(*map)) throw Failure(400, "Invalid map name");
    const BotContext& bot = call.bot();

    if (*action == "change") {
        announce(bot, fmt::format("^7Changing map to ^2{}^7...", *map));
        run_audited_change(call, "map_change", "Changed map to " + *map,
                           [&] { rcon::change_map(bot.rcon, *map); });
        return json({{"message", "Changing map to " + *map}, {"status", "ok"}});
    }
    if (*action == "setnext") {
        run_audited_change(call, "set_next_map", "Set next map to " + *map,
                           [&] { rcon::set_variable(bot.rcon, "g_nextmap", *map); });
        announce(bot, "^7Next map set to ^2" + *map);
        return json({{"message", "Next map set to " + *map}, {"status", "ok"}});
    }
    throw Failure(400, "Invalid action. Use 'change' or 'setnext'");
}

Response refresh_maps(const Call& call) try {
    const auto permit = rcon_wait_permit(call);
    const std::int64_t count = mapscan::scan_local_server(call.storage(), call.bot().rcon);
    return json({{"map_count", count}, {"ok", true}});
} catch (const mapscan::ScanError& error) {
    return json({{"error", error.what()}, {"ok", false}}, 502);
}

Response missing_maps(const Call& call) {
    const auto body = call.body<MissingMapsBody>();
    const auto permit = rcon_wait_permit(call);
    const auto reported = read_map_names(call.bot().rcon.send("fdir *.bsp").text);
    return json({{"missing", find_missing_maps(call, local_server_id, body.maps, reported)}});
}

Response import_map(const Call& call) {
    const auto body = call.body<ImportMapBody>();
    const QuorvaneConfig& config = call.app.config;
    if (!config.map_repo.enabled) throw Failure(400, "map_repo is disabled");
    const MapRepoEntry entry =
        or_404(call.storage().get_map_repo_entry(body.filename),
               fmt::format("'{}' not found in map repo cache", body.filename));

    sync::ClientResponse result;
    try {
        result = {gamefiles::download_map_pk3({.url = entry.source_url,
                                               .filename = entry.filename,
                                               .allowed_hosts = config.map_repo.sources,
                                               .download_dir = config.map_repo.download_dir,
                                               .game_log = config.server.game_log,
                                               .bot = call.app.bot_context},
                                              call.request.stop)};
        record_imported_map(call, local_server_id, entry.filename);
    } catch (const Error& error) {
        result = {sync::response::Error{error.what()}};
    }
    return json(record::to_value(result));
}

}  // namespace

RouteTable map_routes() {
    using enum Guard;
    static constexpr Route routes[] = {
        {"GET", "/server/maps", AuthUser, list_maps, "The installed maps and the last scan"},
        {"POST", "/server/map", AdminOnly, change_map, "Change the map, or set the next one"},
        {"POST", "/server/maps/refresh", AuthUser, refresh_maps, "Scan the installed maps now"},
        {"POST", "/server/maps/missing", AuthUser, missing_maps, "Which maps are not installed"},
        {"POST", "/server/maps/import", AdminOnly, import_map, "Download a map from a repository"},
    };
    return routes;
}

}  // namespace qv::web
