#include "gamefiles/mapcycle.h"

#include "base/log.h"
#include "base/text.h"
#include "gamefiles/game_file.h"
#include "gamefiles/paths.h"
#include "web/route.h"
#include "web/wait_limiter.h"

namespace qv::web {
namespace {

namespace fs = std::filesystem;

struct UpdateMapcycleBody {
    std::vector<std::string> maps;

    QV_RECORD(UpdateMapcycleBody,
              QV_FIELD(maps));
};

struct CycleFile {
    std::string name;
    std::optional<fs::path> path;  // unknown without a game log
};

CycleFile find_cycle_file(const AppState& app) {
    const auto directory = gamefiles::game_dir_from_log(app.config.server.game_log);
    CycleFile file{std::string(gamefiles::default_mapcycle_name), {}};
    if (app.bot_context) {
        file.name = gamefiles::resolve_mapcycle_name(*app.bot_context, directory.value_or(""));
    }
    if (directory) file.path = gamefiles::find_mapcycle(app.bot_context, *directory, file.name);
    return file;
}

Response get_mapcycle(const Call& call) {
    const auto permit = rcon_wait_permit(call);
    const CycleFile file = find_cycle_file(call.app);
    // An unreadable file is no empty cycle: the editor would save over it.
    const std::string text = or_fail(500, "Failed to read mapcycle: ", [&] {
        return file.path ? gamefiles::read_mapcycle(*file.path) : "";
    });
    // The settings of a map can contain passwords.
    return json({{"cycle_name", file.name},
                 {"maps", gamefiles::parse_mapcycle(text)},
                 {"raw", call.is_admin() ? text : ""}});
}

Response update_mapcycle(const Call& call) {
    const auto maps = call.strict_body<UpdateMapcycleBody>().maps;
    or_fail(400, "", [&] { gamefiles::check_map_names(maps); });

    const CycleFile file = find_cycle_file(call.app);
    if (!file.path) throw Failure(500, "Cannot determine server directory from game_log path");
    or_fail(500,
            "Failed to write mapcycle: ", [&] { gamefiles::write_mapcycle(*file.path, maps); });
    call.audit("mapcycle_update", "Updated mapcycle ({} maps): {}", maps.size(), join(maps, ", "));
    log::info("Mapcycle updated via web UI", {{"maps", maps.size()}});
    return json({{"maps", maps}, {"status", "ok"}});
}

}  // namespace

RouteTable mapcycle_routes() {
    using enum Guard;
    static constexpr Route routes[] = {
        {"GET", "/server/mapcycle", AuthUser, get_mapcycle, "Read the map cycle"},
        {"PUT", "/server/mapcycle", AdminOnly, update_mapcycle, "Replace the map cycle"},
    };
    return routes;
}

}  // namespace qv::web
