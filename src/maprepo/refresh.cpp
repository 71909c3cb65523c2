#include "maprepo/refresh.h"

#include <algorithm>
#include <iterator>
#include <mutex>

#include "base/log.h"
#include "base/thread.h"
#include "maprepo/listing.h"

namespace qv::maprepo {
namespace {

std::vector<MapRepoEntry> fetch_all(const std::vector<std::string>& sources,
                                    RefreshSummary& summary, const std::stop_token& stop) {
    const net::HttpClient client({.timeout = std::chrono::seconds(60),
                                  .size_limit = 16 * 1024 * 1024,
                                  .redirects = 10,
                                  .user_agent = "qv-bot/map-repo"});
    std::vector<MapRepoEntry> entries;
    for (const std::string& source : sources) {
        try {
            std::vector<MapRepoEntry> listed = fetch_index(client, source, stop);
            log::info("map-repo: index fetched", {{"source", source}, {"count", listed.size()}});
            ++summary.ok;
            std::ranges::move(listed, std::back_inserter(entries));
        } catch (const Error& error) {
            if (stop.stop_requested()) break;
            log::warn("map-repo: index fetch failed",
                      {{"source", source}, {"error", error.what()}});
            ++summary.failed;
        }
    }
    remove_duplicates(entries);
    return entries;
}

std::uint64_t prune(Storage& storage, Time cutoff) {
    try {
        const std::uint64_t pruned = storage.prune_map_repo_entries(cutoff);
        if (pruned != 0) log::debug("map-repo: pruned stale entries", {{"pruned", pruned}});
        return pruned;
    } catch (const StorageError& error) {
        log::warn("map-repo: prune failed", {{"error", error.what()}});
        return 0;
    }
}

}  // namespace

RefreshSummary refresh_all(Storage& storage, const std::vector<std::string>& sources,
                           const std::stop_token& stop) {
    RefreshSummary summary;
    if (sources.empty()) return summary;
    const Time started = now();
    const std::vector<MapRepoEntry> entries = fetch_all(sources, summary, stop);
    if (stop.stop_requested()) return summary;

    // An older refresh that wrote between this upsert and this prune would lose its entries to it.
    static std::mutex catalog_mutex;
    const std::lock_guard lock(catalog_mutex);
    try {
        summary.upserted = storage.upsert_map_repo_entries(entries);
    } catch (const StorageError& error) {
        log::warn("map-repo: upsert failed", {{"error", error.what()}});
        return summary;
    }
    if (summary.ok > 0) summary.pruned = prune(storage, started);
    log::info("map-repo: refresh complete", {{"ok", summary.ok},
                                             {"failed", summary.failed},
                                             {"upserted", summary.upserted},
                                             {"pruned", summary.pruned}});
    return summary;
}

std::jthread spawn_refresher(Storage& storage, std::vector<std::string> sources,
                             std::chrono::nanoseconds interval, std::chrono::nanoseconds delay) {
    if (sources.empty()) {
        log::info("map-repo: no sources configured, refresher disabled");
        return {};
    }
    return start_thread("map-repo", [=, &storage](const std::stop_token& stop) {
        const auto refresh = [&] { refresh_all(storage, sources, stop); };
        if (interval.count() > 0) {
            run_every("map-repo refresh", delay, interval, stop, refresh);
        } else if (sleep_for(delay, stop)) {
            refresh();
        }
    });
}

}  // namespace qv::maprepo
