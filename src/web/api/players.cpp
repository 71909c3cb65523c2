#include <exception>
#include <vector>

#include "model/group.h"
#include "web/route.h"

namespace qv::web {
namespace {

// Players are shown without their groups rather than not at all.
std::vector<Group> groups_or_none(Storage& storage) {
    try {
        return storage.get_groups();
    } catch (const std::exception&) {
        return {};
    }
}

Json text_or_null(const std::string& text) {
    return text.empty() ? Json() : Json(text);
}

Json summary(const Client& player, const std::vector<Group>& groups) {
    const Group* group = group_of_level(groups, player.level());
    return {{"id", player.id},
            {"cid", or_null(player.cid)},
            {"name", player.name},
            {"current_name", or_null(player.current_name)},
            {"auth", text_or_null(player.auth)},
            {"guid", player.guid},
            {"ip", or_null(player.ip)},
            {"team", record::word(player.team)},
            {"score", player.score},
            {"ping", player.ping},
            {"group_bits", player.group_bits},
            {"group_name", group ? Json(group->name) : Json()},
            {"connected", player.connected}};
}

Response list_players(const Call& call) {
    Json players = Json::array();
    if (call.app.bot_context != nullptr) {
        const std::vector<Group> groups = groups_or_none(call.app.storage);
        for (const Client& player : call.bot().clients.get_all()) {
            players.push_back(summary(player, groups));
        }
    }
    return json({{"players", std::move(players)}});
}

using enum Guard;

constexpr Route routes[] = {
    {"GET", "/players", AuthUser, list_players, "The connected players"},
};

}  // namespace

RouteTable player_routes() {
    return routes;
}

}  // namespace qv::web
