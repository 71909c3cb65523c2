#include "main/run_modes.h"

#include "base/interrupt.h"
#include "base/log.h"
#include "base/thread.h"
#include "main/web_interface.h"
#include "maprepo/refresh.h"
#include "mapscan/remote_scan.h"
#include "net/http_server.h"
#include "storage/create_storage.h"
#include "sync/master/internal_api.h"
#include "sync/master/maintenance.h"
#include "sync/master/master.h"
#include "update/update_loop.h"

namespace qv {
namespace {

// The master runs on without its internal API, so that the web interface can still be used.
std::unique_ptr<net::HttpServer> start_master_api(const sync::InternalApi& api) try {
    return api.listen();
} catch (const Error& error) {
    log::error("Master internal API failed", {{"error", error.what()}});
    return nullptr;
}

}  // namespace

void run_master(const QuorvaneConfig& config, const std::string& config_path) {
    log::info("Starting in MASTER mode");
    const auto storage = create_storage(config.quorvane.database);
    log::info("Database connected");

    sync::Master master(*storage);
    mapscan::OnConnectScanner scanner(master);
    const sync::InternalApi api(master, {config.master.value(), config.server.public_ip,
                                         [&](Storage::Id id) { scanner.scan_on_connect(id); }});
    auto listener = start_master_api(api);
    const auto web = start_web_interface({config, config_path, *storage, nullptr, &master});

    std::jthread map_refresher;
    std::jthread map_scans;
    if (config.map_repo.enabled) {
        map_refresher = maprepo::spawn_refresher(
            *storage, config.map_repo.sources,
            saturating_seconds(std::uint64_t{config.map_repo.refresh_interval_hours} * 3600));
        map_scans = mapscan::spawn_master_scheduler(master, config.map_repo.scan_interval_hours);
    }
    const std::jthread maintenance = sync::start_maintenance(master);
    const std::jthread updates = update::start_update_loop_if_enabled(config.update);
    const Interrupt interrupt;
    log::info("Master server running. Press Ctrl+C to stop.");
    interrupt.wait();
    listener.reset();  // ends the web requests that wait until a bot has read a command
    log::info("Master server shutdown complete");
}

}  // namespace qv
