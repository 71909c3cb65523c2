#pragma once

#include <chrono>
#include <cstdint>
#include <stop_token>
#include <string>
#include <thread>
#include <vector>

#include "storage/storage.h"

// Keeps the store's catalog of downloadable maps in step with the map repositories.
namespace qv::maprepo {

struct RefreshSummary {
    std::uint32_t ok = 0;      // sources that were read
    std::uint32_t failed = 0;  // sources that were not
    std::uint64_t upserted = 0;
    std::uint64_t pruned = 0;
};

// Reads the sources in order; the first one that offers a file wins. Entries that no source listed
// are deleted, unless every source failed. Errors are logged, not thrown. After a stop request the
// catalog stays as it is. Several refreshes may run at once.
RefreshSummary refresh_all(Storage& storage, const std::vector<std::string>& sources,
                           const std::stop_token& stop = {});

// Starts a thread that refreshes after `delay` and then every `interval`, or only once when that is
// zero. No thread is started without sources. The store must outlive the thread.
[[nodiscard]] std::jthread spawn_refresher(
    Storage& storage, std::vector<std::string> sources, std::chrono::nanoseconds interval,
    std::chrono::nanoseconds delay = std::chrono::seconds(30));

}  // namespace qv::maprepo
