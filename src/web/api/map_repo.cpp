#include <algorithm>

#include "base/log.h"
#include "maprepo/refresh.h"
#include "model/maps.h"
#include "web/route.h"
#include "web/store_reads.h"

namespace qv::web {
namespace {

struct MapSearchQuery {
    std::string q;
    std::uint32_t limit = 50;
    std::uint32_t offset = 0;

    QV_RECORD(MapSearchQuery,
              QV_FIELD(q).defaulted(),
              QV_FIELD(limit).defaulted(),
              QV_FIELD(offset).defaulted());
};

struct SearchResponse {
    std::vector<Json> entries;
    std::int64_t total = 0;
    std::uint32_t limit = 0;
    std::uint32_t offset = 0;

    QV_RECORD(SearchResponse,
              QV_FIELD(entries),
              QV_FIELD(total),
              QV_FIELD(limit),
              QV_FIELD(offset));
};

Response search_map_repo(const Call& call) {
    const auto query = call.query<MapSearchQuery>();
    const std::uint32_t limit = std::clamp(query.limit, 1u, 500u);

    const auto page = call.storage().search_map_repo(query.q, limit, query.offset);
    SearchResponse response{{}, page.total, limit, query.offset};
    for (const MapRepoEntry& entry : page.rows) {
        Json& value = response.entries.emplace_back(record::to_value(entry));
        value["last_seen_at"] = rfc3339_offset(entry.last_seen_at);
    }
    return json(response);
}

Response map_repo_status(const Call& call) {
    const MapRepoSection& settings = call.app.config.map_repo;
    const auto count =
        or_empty(call, [](Storage& store) { return store.count_map_repo_entries(); });
    const auto time =
        or_empty(call, [](Storage& store) { return store.latest_map_repo_refresh(); });
    return json({{"enabled", settings.enabled},
                 {"entry_count", count},
                 {"last_refresh", time ? Json(rfc3339_offset(*time)) : Json()},
                 {"refresh_interval_hours", settings.refresh_interval_hours},
                 {"sources", settings.sources}});
}

Response refresh_map_repo(const Call& call) {
    const AppState& app = call.app;
    if (!app.config.map_repo.enabled) throw Failure(400, "map_repo is disabled in config");

    app.background_tasks.start("map-repo", [&app](const std::stop_token& stop) {
        maprepo::refresh_all(app.storage, app.config.map_repo.sources, stop);
    });
    log::info("map-repo refresh triggered");
    return json({{"message", "Refresh started"}, {"ok", true}});
}

}  // namespace

RouteTable map_repo_routes() {
    using enum Guard;
    static constexpr Route routes[] = {
        {"GET", "/map-repo", AuthUser, search_map_repo, "Search the catalog of downloadable maps"},
        {"GET", "/map-repo/status", AuthUser, map_repo_status, "Sources and size of the catalog"},
        {"POST", "/map-repo/refresh", AdminOnly, refresh_map_repo,
         "Start a refresh of the catalog"},
    };
    return routes;
}

}  // namespace qv::web
