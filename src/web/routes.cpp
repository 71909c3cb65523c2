#include <vector>

#include "web/router.h"

namespace qv::web {

// Each is defined in the file of its area in web/api.
RouteTable audit_routes();
RouteTable auth_routes();
RouteTable bug_routes();
RouteTable chat_routes();
RouteTable command_routes();
RouteTable config_routes();
RouteTable game_routes();
RouteTable managed_config_routes();
RouteTable managed_file_routes();
RouteTable managed_game_routes();
RouteTable managed_history_routes();
RouteTable managed_install_routes();
RouteTable managed_map_routes();
RouteTable managed_update_routes();
RouteTable hub_routes();
RouteTable hub_client_routes();
RouteTable map_routes();
RouteTable map_config_routes();
RouteTable map_config_default_routes();
RouteTable map_repo_routes();
RouteTable mapcycle_routes();
RouteTable migration_routes();
RouteTable note_routes();
RouteTable pairing_routes();
RouteTable penalty_routes();
RouteTable player_routes();
RouteTable player_action_routes();
RouteTable player_group_routes();
RouteTable plugin_routes();
RouteTable restart_routes();
RouteTable server_routes();
RouteTable server_cfg_routes();
RouteTable setup_routes();
RouteTable stats_routes();
RouteTable user_routes();
RouteTable version_routes();

namespace {

// clang-format off
constexpr RouteTable (*areas[])() = {
    audit_routes,
    auth_routes,
    bug_routes,
    chat_routes,
    command_routes,
    config_routes,
    game_routes,
    managed_config_routes,
    managed_file_routes,
    managed_game_routes,
    managed_history_routes,
    managed_install_routes,
    managed_map_routes,
    managed_update_routes,
    hub_routes,
    hub_client_routes,
    map_routes,
    map_config_routes,
    map_config_default_routes,
    map_repo_routes,
    mapcycle_routes,
    migration_routes,
    note_routes,
    pairing_routes,
    penalty_routes,
    player_routes,
    player_action_routes,
    player_group_routes,
    plugin_routes,
    restart_routes,
    server_routes,
    server_cfg_routes,
    setup_routes,
    stats_routes,
    user_routes,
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
