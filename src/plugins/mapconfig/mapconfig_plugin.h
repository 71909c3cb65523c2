#pragma once

#include "plugins/support/background.h"
#include "plugins/support/built_in_plugin.h"

namespace qv {

// Applies each map's stored settings when it starts. Sending them takes several seconds and runs in
// the background.
class MapconfigPlugin : public PluginWith<NoSettings> {
public:
    MapconfigPlugin();
    void on_startup() override;

private:
    void map_changed(const Event& event, const BotContext& bot);

    Background background_{info().name};
};

}  // namespace qv
