#include "plugins/pingwatch/pingwatch_plugin.h"

#include "base/log.h"

namespace qv {

PingWatchPlugin::PingWatchPlugin()
    : PluginWith("Ping watch",
                 {.name = "pingwatch",
                  .description = "Has no effect: pings are not checked, and nobody is kicked"}) {}

void PingWatchPlugin::on_startup() {
    log::info("PingWatch plugin started", {{"max_ping", settings().max_ping}});
}

}  // namespace qv
