#pragma once

#include "plugins/support/background.h"
#include "plugins/support/built_in_plugin.h"

namespace qv {

// Gives the game server the stored settings of each map when it begins. They take several seconds
// to send; chat commands are answered meanwhile.
class MapconfigPlugin : public PluginWith<NoSettings> {
public:
    MapconfigPlugin();
    void on_startup() override;

private:
    void map_changed(const Event& event, const BotContext& bot);

    Background background_{info().name};
};

}  // namespace qv
