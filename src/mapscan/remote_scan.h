#pragma once

#include <chrono>
#include <cstdint>
#include <mutex>
#include <set>
#include <stop_token>
#include <thread>

#include "base/queue.h"
#include "mapscan/scan.h"
#include "net/worker_pool.h"

namespace qv::sync {
class Master;
}

// Scans of the game servers that a master manages.
namespace qv::mapscan {

// True when the server's last scan succeeded and began less than `max_age` ago.
bool should_skip(Storage& storage, Storage::Id server_id, std::chrono::nanoseconds max_age);

// Asks the server's bot for its maps. Returns and throws as finalize_scan() does, except that a
// scan ended by a stop request is not recorded.
std::int64_t scan_remote_server(sync::Master& master, Storage::Id server_id,
                                const std::stop_token& stop = {},
                                std::chrono::nanoseconds timeout = std::chrono::seconds(20));

// Scans the online servers that should_skip() does not skip, one after another. Errors are logged.
void scan_online_servers(sync::Master& master, std::chrono::nanoseconds max_age,
                         const std::stop_token& stop = {});

// Scans each online server once in every interval, and again every 10 minutes after a failure,
// until the thread is stopped. An interval of 0 starts no thread.
std::jthread spawn_master_scheduler(sync::Master& master, std::uint32_t interval_hours);

// Scans servers in the background shortly after their bots have registered.
class OnConnectScanner {
public:
    explicit OnConnectScanner(sync::Master& master,
                              std::chrono::nanoseconds delay = std::chrono::seconds(5));

    // Returns at once. Does nothing while a scan of the server is scheduled or running.
    void scan_on_connect(Storage::Id server_id);

private:
    struct Scheduled {
        Storage::Id server_id;
        std::chrono::steady_clock::time_point due;
    };

    void dispatch(const std::stop_token& stop);
    void scan(Storage::Id server_id, const std::stop_token& stop);

    sync::Master& master_;
    const std::chrono::nanoseconds delay_;
    std::mutex mutex_;
    std::set<Storage::Id> active_;  // scheduled or running
    Queue<Scheduled> scheduled_{SIZE_MAX};
    net::WorkerPool workers_{"map-scan", 32};
    std::jthread dispatcher_;  // its stop token also ends the workers' scans
};

}  // namespace qv::mapscan
