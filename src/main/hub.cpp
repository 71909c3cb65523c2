#include "main/run_modes.h"

#include "base/error.h"
#include "base/interrupt.h"
#include "base/log.h"
#include "base/thread.h"
#include "hub/orchestrator.h"
#include "update/update_loop.h"

namespace qv {

void run_hub(QuorvaneConfig config, const std::string& config_path) {
    log::info("Starting in HUB mode");
    update::migrate_legacy_switch(config.update, config_path);
    if (!config.hub) throw Error("[hub] section missing in config");

    update::LiveSettings update_settings(config.update);
    hub::Orchestrator orchestrator(*config.hub, config_path, update_settings,
                                   host::Environment::standard(config.update.url),
                                   hub::HubTiming::from(*config.hub));
    const std::jthread updates = update::start_update_loop(
        update_settings, {.pre_restart_hook = [&] { orchestrator.clients().restart_all(); }});

    const Interrupt interrupt;
    std::stop_source shutdown;
    const std::jthread signals = start_thread("signals", [&](std::stop_token stop) {
        interrupt.wait(stop);
        shutdown.request_stop();
    });
    orchestrator.run(shutdown.get_token());
    log::info("Hub stopped");
}

}  // namespace qv
