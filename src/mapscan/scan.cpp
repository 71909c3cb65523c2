#include "mapscan/scan.h"

#include <optional>

#include "base/log.h"
#include "gamefiles/installed_maps.h"

namespace qv::mapscan {
namespace {

// The status is informational: failing to write it does not change the scan's result.
void record_status(Storage& storage, Storage::Id server_id, Time scanned_at, std::int64_t map_count,
                   std::optional<std::string_view> error) try {
    storage.record_server_map_scan(server_id, !error, error, map_count, scanned_at);
} catch (const StorageError& failure) {
    log::warn("map-scan: failed to record the scan status",
              {{"server_id", server_id}, {"error", failure.what()}});
}

}  // namespace

std::int64_t finalize_scan(Storage& storage, Storage::Id server_id, Time scanned_at,
                           const ScanOutcome& outcome) {
    if (const auto* error = std::get_if<ScanError>(&outcome)) {
        log::warn("map-scan: refresh failed", {{"server_id", server_id}, {"error", error->what()}});
        record_status(storage, server_id, scanned_at, 0, error->what());
        throw *error;
    }

    std::vector<InstalledMap> maps;
    for (const std::string& name : std::get<std::vector<std::string>>(outcome)) {
        maps.push_back({name, std::nullopt});
    }
    try {
        const std::int64_t count = storage.replace_server_maps(server_id, maps, scanned_at);
        record_status(storage, server_id, scanned_at, count, std::nullopt);
        log::info("map-scan: refreshed installed maps",
                  {{"server_id", server_id}, {"count", count}});
        return count;
    } catch (const StorageError& failure) {
        const std::string message = fmt::format("storage: {}", failure.what());
        record_status(storage, server_id, scanned_at, 0, message);
        throw ScanError(message);
    }
}

std::int64_t scan_local_server(Storage& storage, const RconClient& rcon) {
    const Time scanned_at = now();
    ScanOutcome outcome;
    try {
        outcome = gamefiles::list_installed_maps(rcon);
    } catch (const Error& error) {
        outcome = ScanError(error.what());
    }
    return finalize_scan(storage, local_server_id, scanned_at, outcome);
}

}  // namespace qv::mapscan
