#pragma once

#include "plugins/support/built_in_plugin.h"

namespace qv {

// Announces the first kill of each round and map. A suicide counts as one, but is not announced.
class FirstkillPlugin : public PluginWith<NoSettings> {
public:
    FirstkillPlugin();
    void on_startup() override;

private:
    void on_kill(const Event& event, const BotContext& bot);

    bool first_kill_seen_ = false;
};

}  // namespace qv
