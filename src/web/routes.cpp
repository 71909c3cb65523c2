#include <array>

#include "web/api/auth.h"
#include "web/api/commands.h"
#include "web/api/game.h"
#include "web/api/players.h"
#include "web/router.h"

namespace qv::web {
namespace {

using enum Guard;

constexpr auto routes = std::to_array<Route>({
    {"POST", "/auth/login", Anyone, login},
    {"GET", "/auth/me", AuthUser, signed_in_user},

    {"GET", "/commands", AuthUser, list_commands},

    {"GET", "/players", AuthUser, list_players},

    {"GET", "/server/status", AuthUser, server_status},
    {"POST", "/server/rcon", AdminOnly, rcon_command},
    {"POST", "/server/say", AdminOnly, server_say},
    {"GET", "/server/cvar/:name", AuthUser, get_cvar},
    {"PUT", "/server/cvar/:name", AdminOnly, set_cvar},
});

}  // namespace

std::span<const Route> all_routes() {
    return routes;
}

}  // namespace qv::web
