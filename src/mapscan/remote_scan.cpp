#include "mapscan/remote_scan.h"

#include "base/log.h"
#include "base/thread.h"
#include "model/fleet.h"
#include "model/maps.h"
#include "record/log_text.h"
#include "sync/master/master.h"

namespace qv::mapscan {
namespace {

using namespace std::chrono_literals;

constexpr auto recent_scan_age = 60s;
constexpr auto first_scheduled_scan = 60s;
constexpr auto schedule_period = 10min;

ScanOutcome outcome_of(const sync::ClientResponse& response) {
    if (const auto* list = std::get_if<sync::response::MapList>(&response)) return list->maps;
    if (const auto* error = std::get_if<sync::response::Error>(&response)) {
        return ScanError(error->message);
    }
    return ScanError("Unexpected response: {}", record::log_text(response));
}

}  // namespace

bool should_skip(Storage& storage, Storage::Id server_id, std::chrono::nanoseconds max_age) try {
    const auto status = storage.get_server_map_scan(server_id);
    return status && status->last_scan_ok && status->last_scan_at > now() - max_age;
} catch (const StorageError& error) {
    log::debug("map-scan: failed to read the scan status",
               {{"server_id", server_id}, {"error", error.what()}});
    return false;
}

std::int64_t scan_remote_server(sync::Master& master, Storage::Id server_id,
                                const std::stop_token& stop, std::chrono::nanoseconds timeout) {
    const Time scanned_at = now();
    ScanOutcome outcome;
    try {
        outcome = outcome_of(
            master.send_request_to_server(server_id, sync::request::ListMaps{}, timeout, stop));
    } catch (const sync::NoAnswer& error) {
        if (stop.stop_requested()) throw ScanError(error.what());
        outcome = ScanError(error.what());
    }
    return finalize_scan(master.storage, server_id, scanned_at, outcome);
}

void scan_online_servers(sync::Master& master, std::chrono::nanoseconds max_age,
                         const std::stop_token& stop) try {
    for (const GameServer& server : master.storage.get_servers()) {
        if (stop.stop_requested()) return;
        if (server.status != "online" || should_skip(master.storage, server.id, max_age)) continue;
        try {
            scan_remote_server(master, server.id, stop);
        } catch (const ScanError&) {
            // Already recorded as the server's scan status.
        }
    }
} catch (const StorageError& error) {
    log::warn("map-scan: failed to list servers", {{"error", error.what()}});
}

std::jthread spawn_master_scheduler(sync::Master& master, std::uint32_t interval_hours) {
    if (interval_hours == 0) {
        log::info("map-scan: periodic refresher disabled (scan_interval_hours=0)");
        return {};
    }
    const auto interval = saturating_seconds(std::uint64_t{interval_hours} * 3600);
    return start_thread("map-scan-timer", [&master, interval](const std::stop_token& stop) {
        run_every("map scan", first_scheduled_scan, schedule_period, stop,
                  [&] { scan_online_servers(master, interval, stop); });
    });
}

OnConnectScanner::OnConnectScanner(sync::Master& master, std::chrono::nanoseconds delay)
    : master_(master),
      delay_(delay),
      dispatcher_(start_thread("map-scan-queue",
                               [this](const std::stop_token& stop) { dispatch(stop); })) {}

void OnConnectScanner::scan_on_connect(Storage::Id server_id) {
    std::lock_guard lock(mutex_);
    if (active_.insert(server_id).second) scheduled_.try_push({server_id, deadline_after(delay_)});
}

void OnConnectScanner::dispatch(const std::stop_token& stop) {
    while (const auto next = scheduled_.pop(stop)) {
        if (!sleep_for(next->due - std::chrono::steady_clock::now(), stop)) return;
        workers_.submit([this, id = next->server_id, stop] {
            if (!stop.stop_requested()) scan(id, stop);
            std::lock_guard lock(mutex_);
            active_.erase(id);
        });
    }
}

void OnConnectScanner::scan(Storage::Id server_id, const std::stop_token& stop) try {
    if (should_skip(master_.storage, server_id, recent_scan_age)) {
        return log::debug("map-scan: skipping on-connect scan (recent scan present)",
                          {{"server_id", server_id}});
    }
    scan_remote_server(master_, server_id, stop);
} catch (const std::exception& error) {
    log::debug("map-scan: on-connect scan failed (will retry on schedule)",
               {{"server_id", server_id}, {"error", error.what()}});
}

}  // namespace qv::mapscan
