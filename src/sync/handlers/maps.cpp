#include "base/error_prefix.h"
#include "base/log.h"
#include "core/bot_context.h"
#include "gamefiles/game_file.h"
#include "gamefiles/installed_maps.h"
#include "gamefiles/map_download.h"
#include "gamefiles/mapcycle.h"
#include "gamefiles/paths.h"
#include "sync/handlers/handlers.h"

namespace qv::sync {
namespace {

std::string mapcycle_path(const BotContext& bot, const HandlerContext& context) {
    const auto game_dir = gamefiles::game_dir_from_log(context.current_config().server.game_log);
    if (!game_dir) throw Error("Cannot determine server directory (game_log not set)");
    return gamefiles::find_mapcycle(&bot, *game_dir,
                                    gamefiles::resolve_mapcycle_name(bot, *game_dir));
}

}  // namespace

response::MapList handle(const request::ListMaps&, HandlerContext& context) {
    return {gamefiles::list_installed_maps(context.require_bot("ListMaps").rcon)};
}

response::Mapcycle handle(const request::GetMapcycle&, HandlerContext& context) {
    const std::string path = mapcycle_path(context.require_bot("GetMapcycle"), context);
    const std::string text = with_error_prefix("Cannot read mapcycle " + path,
                                               [&] { return gamefiles::read_mapcycle(path); });
    return {path, gamefiles::parse_mapcycle(text)};
}

response::Ok handle(const request::SetMapcycle& request, HandlerContext& context) {
    const BotContext& bot = context.require_bot("SetMapcycle");
    gamefiles::check_map_names(request.maps);
    const std::string path = mapcycle_path(bot, context);
    with_error_prefix("Cannot write mapcycle " + path,
                      [&] { gamefiles::write_mapcycle(path, request.maps); });
    log::info("Mapcycle written by master", {{"path", path}, {"maps", request.maps.size()}});
    return {fmt::format("Wrote {} maps to {}", request.maps.size(), path)};
}

response::MapDownloaded handle(const request::DownloadMapPk3& request, HandlerContext& context) {
    const QuorvaneConfig config = context.current_config();
    return gamefiles::download_map_pk3({.url = request.url,
                                        .filename = request.filename,
                                        .allowed_hosts = request.allowed_hosts,
                                        .download_dir = config.map_repo.download_dir,
                                        .game_log = config.server.game_log,
                                        .bot = context.bot},
                                       context.stop);
}

}  // namespace qv::sync
