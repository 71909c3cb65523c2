#include "plugins/mapconfig/mapconfig_plugin.h"

#include <chrono>
#include <exception>
#include <optional>
#include <string>

#include "base/log.h"
#include "base/thread.h"
#include "model/maps.h"

namespace qv {
namespace {

// The server resets its variables while it loads a map.
constexpr std::chrono::milliseconds map_load_delay{1500};

std::optional<MapConfig> load_map_config(Storage& storage, const std::string& map) {
    try {
        return storage.ensure_map_config(map);
    } catch (const std::exception& error) {
        log::info("Failed to load or create map configuration",
                  {{"map", map}, {"error", error.what()}});
        return std::nullopt;
    }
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
    const std::string& map = change ? change->new_map : *event.text();
    background_.run([this, bot, map, start = ++map_starts_](const auto& stop) {
        configure(bot, map, start, stop);
    });
}

void MapconfigPlugin::configure(const BotContext& bot, const std::string& map, std::uint64_t start,
                                const std::stop_token& stop) {
    const auto is_current = [&] { return start == map_starts_ && !stop.stop_requested(); };
    const std::optional<MapConfig> config = load_map_config(bot.storage, map);
    if (!config || !sleep_for(map_load_delay, stop) || !is_current()) return;
    const bool changes_gametype = mapconfig::apply_config(bot, *config, stop).changes_gametype;

    // The restart logs a map start too, so a game type that does not hold would repeat it forever.
    if (!changes_gametype || map != restarted_map_) restarted_map_.clear();
    if (!changes_gametype || !is_current() || !restarted_map_.empty()) return;
    restarted_map_ = map;
    log::info("Restarting the map to change the game type", {{"map", map}});
    bot.waiting().execute("map_restart 0");
}

}  // namespace qv
