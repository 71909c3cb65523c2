#pragma once

#include <atomic>
#include <cstdint>
#include <stop_token>
#include <string>

#include "plugins/mapconfig/apply_config.h"
#include "plugins/support/background.h"
#include "plugins/support/built_in_plugin.h"

namespace qv {

// Applies each map's stored settings when it starts, and restarts it if they change the game type.
// Sending them takes several seconds and runs in the background.
class MapconfigPlugin : public PluginWith<NoSettings> {
public:
    MapconfigPlugin();
    void on_startup() override;

private:
    void map_changed(const Event& event, const BotContext& bot);
    void configure(const BotContext& bot, const std::string& map, std::uint64_t start,
                   const std::stop_token& stop);

    std::atomic<std::uint64_t> map_starts_ = 0;  // tells a job whether its map is still running
    std::string restarted_map_;  // only the jobs use it; empty once its game type holds
    Background background_{info().name};
};

}  // namespace qv
