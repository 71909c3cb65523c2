#include "model/dashboard.h"
#include "web/paging.h"
#include "web/route.h"
#include "web/store_reads.h"

namespace qv::web {
namespace {

// Of one player, or of the whole server.
Json weapons(const Call& call, std::optional<Storage::Id> player) {
    return or_empty(call, [&](Storage& store) { return store.get_xlr_weapon_stats(player); });
}

Response summary(const Call& call) {
    return json(value_or_empty(call, [](Storage& store) { return store.get_dashboard_summary(); }));
}

Response weapon_stats(const Call& call) {
    return json({{"weapons", weapons(call, std::nullopt)}});
}

Response map_stats(const Call& call) {
    const auto read = [](Storage& store) { return store.get_xlr_map_stats(); };
    return json({{"maps", or_empty(call, read)}});
}

Response player_stats(const Call& call) {
    const Storage::Id id = call.id();
    const auto read = [&](Storage& store) { return store.get_xlr_player_stats(id); };
    return json({{"stats", or_null(or_empty(call, read))}, {"weapons", weapons(call, id)}});
}

Response leaderboard(const Call& call) {
    const Paging page = read_paging(call, {.by_default = 50});
    const auto read = [&](Storage& store) {
        return store.get_xlr_leaderboard(page.limit, page.offset);
    };
    return json({{"leaderboard", or_empty(call, read)}});
}

}  // namespace

RouteTable stats_routes() {
    using enum Guard;
    static constexpr Route routes[] = {
        {"GET", "/stats/summary", AuthUser, summary, "Totals for the dashboard"},
        {"GET", "/stats/weapons", AuthUser, weapon_stats, "Kills and deaths by weapon"},
        {"GET", "/stats/maps", AuthUser, map_stats, "Rounds and kills by map"},
        {"GET", "/stats/player/:id", AuthUser, player_stats, "One player's statistics"},
        {"GET", "/stats/leaderboard", AuthUser, leaderboard, "Players by skill"},
    };
    return routes;
}

}  // namespace qv::web
