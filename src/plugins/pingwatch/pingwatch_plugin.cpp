#include "plugins/pingwatch/pingwatch_plugin.h"

#include "base/log.h"

namespace qv {

PingWatchPlugin::PingWatchPlugin()
    : PluginWith("Ping watch",
                 {.name = "pingwatch", .description = "Monitors and kicks high-ping players"}) {}

void PingWatchPlugin::on_startup() {
    log::info("PingWatch plugin started", {{"max_ping", settings().max_ping}});
}

}  // namespace qv
