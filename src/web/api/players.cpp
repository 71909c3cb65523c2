#include <algorithm>
#include <vector>

#include "model/alias.h"
#include "model/group.h"
#include "web/gear.h"
#include "web/paging.h"
#include "web/route.h"
#include "web/store_reads.h"

namespace qv::web {
namespace {

struct ListClientsQuery {
    std::optional<std::string> search;
    std::string sort_by = "last_visit";
    std::string order = "desc";

    QV_RECORD(ListClientsQuery,
              QV_FIELD(search),
              QV_FIELD(sort_by).defaulted(),
              QV_FIELD(order).defaulted());
};

struct SearchQuery {
    std::string q;

    QV_RECORD(SearchQuery,
              QV_FIELD(q).defaulted());
};

std::vector<Group> read_groups(const Call& call) {
    return or_empty(call, [](Storage& store) { return store.get_groups(); });
}

std::optional<Client> find_connected(const Call& call, Storage::Id id) {
    if (call.app.bot_context == nullptr) return std::nullopt;
    return call.bot().clients.get_by_id(id);
}

// The keys that every view of a player has.
Json identity(const Client& player) {
    return {{"id", player.id},
            {"guid", player.guid},
            {"name", player.name},
            {"auth", player.auth.empty() ? Json() : Json(player.auth)},
            {"group_bits", player.group_bits}};
}

Json profile(const Client& player, const std::vector<Group>& groups) {
    const Group* group = group_of_level(groups, player.level());
    Json value = identity(player);
    value["ip"] = or_null(player.ip);
    value["group_name"] = group ? Json(group->name) : Json();
    return value;
}

Json stored_profile(const Client& player, const std::vector<Group>& groups) {
    Json value = profile(player, groups);
    value["time_add"] = rfc3339(player.time_add);
    value["last_visit"] = record::to_value(player.last_visit);
    return value;
}

Json live_state(const Client& player) {
    Json value = {{"score", player.score}, {"ping", player.ping}};
    if (player.gear) {
        value["gear"] = *player.gear;
        value["loadout"] = decode_gear(*player.gear);
    }
    if (player.authl) value["auth"] = *player.authl;
    if (player.current_name) value["current_name"] = *player.current_name;
    if (player.armband) value["armband"] = *player.armband;
    return value;
}

Response list_players(const Call& call) {
    Json players = Json::array();
    if (call.app.bot_context == nullptr) return json({{"players", players}});

    const std::vector<Group> groups = read_groups(call);
    for (const Client& player : call.bot().clients.get_all()) {
        players.push_back(profile(player, groups));
        players.back().update({{"cid", or_null(player.cid)},
                               {"current_name", or_null(player.current_name)},
                               {"team", record::word(player.team)},
                               {"score", player.score},
                               {"ping", player.ping},
                               {"connected", player.connected}});
    }
    return json({{"players", std::move(players)}});
}

Response get_player(const Call& call) {
    const Storage::Id id = call.id();
    const Client player = or_404(
        or_empty(call, [&](Storage& store) { return store.get_client(id); }), "Player not found");
    const std::optional<Client> live = find_connected(call, id);

    Json client = stored_profile(player, read_groups(call));
    client["time_edit"] = rfc3339(player.time_edit);
    client["cid"] = live ? or_null(live->cid) : Json();
    client["team"] = live ? Json(record::word(live->team)) : Json();

    Json detail = {{"client", std::move(client)}};
    detail["aliases"] = value_or_empty(call, [&](Storage& store) { return store.get_aliases(id); });
    detail["penalties"] =
        value_or_empty(call, [&](Storage& store) { return store.get_penalties(id, std::nullopt); });
    detail["xlr_stats"] =
        value_or_empty(call, [&](Storage& store) { return store.get_xlr_player_stats(id); });
    if (live) detail["live"] = live_state(*live);
    return json(detail);
}

Response list_all_clients(const Call& call) {
    const auto [limit, offset] = read_paging(call, {.by_default = 25, .at_most = 100});
    const auto query = call.query<ListClientsQuery>();

    const Page<Client> page =
        call.storage().list_clients(limit, offset, query.search, query.sort_by, query.order);
    const std::vector<Group> groups = read_groups(call);
    Json clients = Json::array();
    for (const Client& player : page.rows) {
        const std::optional<Client> live = find_connected(call, player.id);
        Json& client = clients.emplace_back(stored_profile(player, groups));
        client["online"] = live.has_value();
        client["current_name"] = live ? or_null(live->current_name) : Json();
    }
    return json({{"clients", std::move(clients)}, {"total", page.total}});
}

Response search_clients(const Call& call) {
    const std::string text = call.query<SearchQuery>().q;
    Json clients = Json::array();
    if (text.empty()) return json({{"clients", clients}});

    auto hits = or_empty(call, [&](Storage& store) { return store.find_clients(text); });
    for (Client& player :
         or_empty(call, [&](Storage& store) { return store.find_clients_by_alias(text); })) {
        if (std::ranges::count(hits, player.id, &Client::id) == 0)
            hits.push_back(std::move(player));
    }
    for (const Client& player : hits) {
        clients.emplace_back(identity(player))["last_visit"] = record::to_value(player.last_visit);
    }
    return json({{"clients", std::move(clients)}});
}

}  // namespace

RouteTable player_routes() {
    using enum Guard;
    static constexpr Route routes[] = {
        {"GET", "/players", AuthUser, list_players, "The connected players"},
        {"GET", "/players/:id", AuthUser, get_player, "A stored player's details and live state"},
        {"GET", "/clients", AuthUser, list_all_clients, "A page of the stored players"},
        {"GET", "/clients/search", AuthUser, search_clients, "Find players by name, GUID or alias"},
    };
    return routes;
}

}  // namespace qv::web
