#pragma once

#include "plugins/support/built_in_plugin.h"

namespace qv {

// Announces flag pickups, drops, returns and captures as big text.
class FlagannouncePlugin : public PluginWith<NoSettings> {
public:
    FlagannouncePlugin();
    void on_startup() override;
};

}  // namespace qv
