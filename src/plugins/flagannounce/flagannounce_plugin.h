#pragma once

#include "plugins/support/built_in_plugin.h"

namespace qv {

// Shows in big letters who takes, loses, returns and captures a flag.
class FlagannouncePlugin : public PluginWith<NoSettings> {
public:
    FlagannouncePlugin();
    void on_startup() override;
};

}  // namespace qv
