#include "main/master.h"

#include "base/broadcast.h"
#include "base/interrupt.h"
#include "base/log.h"
#include "config/config.h"
#include "main/web_interface.h"
#include "storage/create_storage.h"
#include "update/update_loop.h"

namespace qv {

void run_master(const QuorvaneConfig& config, const std::string& config_path) {
    log::info("Starting in MASTER mode");
    const auto storage = create_storage(config.quorvane.database);
    log::info("Database connected");

    Broadcast<Event> live_events(256);
    const std::jthread web = start_web_interface({config, config_path, *storage, live_events});
    const std::jthread updates = update::start_update_loop_if_enabled(config.update);
    const Interrupt interrupt;
    log::info("Master server running. Press Ctrl+C to stop.");
    interrupt.wait();
    log::info("Master server shutdown complete");
}

}  // namespace qv
