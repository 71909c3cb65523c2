#include <vector>

#include "web/router.h"

namespace qv::web {

// Each is defined in the file of its area in web/api.
RouteTable auth_routes();
RouteTable command_routes();
RouteTable game_routes();
RouteTable player_routes();
RouteTable version_routes();

namespace {

// clang-format off
constexpr RouteTable (*areas[])() = {
    auth_routes,
    command_routes,
    game_routes,
    player_routes,
    version_routes,
};
// clang-format on

}  // namespace

RouteTable all_routes() {
    static const std::vector<Route> routes = [] {
        std::vector<Route> all;
        for (const auto area : areas) {
            const RouteTable table = area();
            all.insert(all.end(), table.begin(), table.end());
        }
        return all;
    }();
    return routes;
}

}  // namespace qv::web
