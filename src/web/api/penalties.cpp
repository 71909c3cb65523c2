#include "model/alias.h"
#include "model/group.h"
#include "web/paging.h"
#include "web/route.h"
#include "web/store_reads.h"

namespace qv::web {
namespace {

struct PenaltyQuery {
    std::optional<std::int64_t> client_id;
    std::string type;  // a text that names no type selects all

    QV_RECORD(PenaltyQuery,
              QV_FIELD(client_id),
              QV_FIELD(type).defaulted());
};

struct AliasQuery {
    std::optional<std::int64_t> client_id;

    QV_RECORD(AliasQuery,
              QV_FIELD(client_id));
};

Response list_penalties(const Call& call) {
    const auto query = call.query<PenaltyQuery>();
    const Paging page = read_paging(call, {.by_default = 50});

    const Json penalties = value_or_empty(call, [&](Storage& store) {
        if (!query.client_id) return store.get_last_bans(page.limit);
        return store.get_penalties(*query.client_id, record::from_word<PenaltyType>(query.type));
    });
    return json({{"penalties", penalties}});
}

// The id in the path is that of a player, not of a penalty.
Response disable_penalty(const Call& call) {
    const Storage::Id id = call.id();
    const auto bans = call.storage().disable_all_penalties_of_type(id, PenaltyType::Ban);
    const auto tempbans = call.storage().disable_all_penalties_of_type(id, PenaltyType::TempBan);
    call.audit("unban", "Disabled bans for client_id={} (bans={}, tempbans={})", id, bans,
               tempbans);
    return json({{"status", "ok"}, {"disabled_bans", bans}, {"disabled_tempbans", tempbans}});
}

Response list_aliases(const Call& call) {
    const auto id = call.query<AliasQuery>().client_id;
    const auto read = [&](Storage& store) { return store.get_aliases(*id); };
    return json({{"aliases", id ? value_or_empty(call, read) : Json::array()}});
}

Response list_groups(const Call& call) {
    const auto read = [](Storage& store) { return store.get_groups(); };
    return json({{"groups", value_or_empty(call, read)}});
}

}  // namespace

RouteTable penalty_routes() {
    using enum Guard;
    static constexpr Route routes[] = {
        {"GET", "/penalties", AuthUser, list_penalties,
         "The newest bans, or one player's penalties"},
        {"POST", "/penalties/:id/disable", AdminOnly, disable_penalty,
         "Lift all bans of the player with this id"},
        {"GET", "/aliases", AuthUser, list_aliases, "The names that a player has used"},
        {"GET", "/groups", AuthUser, list_groups, "The admin level groups"},
    };
    return routes;
}

}  // namespace qv::web
