#include "plugins/mapconfig/mapconfig_plugin.h"

#include <chrono>
#include <exception>
#include <string>

#include "base/log.h"
#include "base/thread.h"
#include "model/maps.h"
#include "plugins/mapconfig/apply_config.h"

namespace qv {
namespace {

// The server resets its variables while it loads a map.
constexpr std::chrono::milliseconds map_load_delay{1500};

void configure(const BotContext& bot, const std::string& map, const std::stop_token& stop) {
    MapConfig config;
    try {
        config = bot.storage.ensure_map_config(map);
    } catch (const std::exception& error) {
        log::info("Failed to load or create map configuration",
                  {{"map", map}, {"error", error.what()}});
        return;
    }
    if (sleep_for(map_load_delay, stop)) mapconfig::apply_config(bot, config, stop);
}

}  // namespace

MapconfigPlugin::MapconfigPlugin()
    : PluginWith("Map settings", {.name = "mapconfig",
                                  .description = "Applies per-map server settings on map change"}) {
    on({"EVT_GAME_MAP_CHANGE"}, &MapconfigPlugin::map_changed);
}

void MapconfigPlugin::on_startup() {
    log::info("Mapconfig plugin started (database-backed)");
}

void MapconfigPlugin::map_changed(const Event& event, const BotContext& bot) {
    const auto* change = std::get_if<MapChange>(&event.data);
    if (!change && !event.text()) return;
    background_.run([bot, map = change ? change->new_map : *event.text()](const auto& stop) {
        configure(bot, map, stop);
    });
}

}  // namespace qv
