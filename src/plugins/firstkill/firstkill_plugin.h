#pragma once

#include "plugins/support/built_in_plugin.h"

namespace qv {

// Says who makes the first kill of each round. A suicide is a first kill too, a silent one.
class FirstkillPlugin : public PluginWith<NoSettings> {
public:
    FirstkillPlugin();
    void on_startup() override;

private:
    void killed(const Event& event, const BotContext& bot);

    bool is_claimed_ = false;
};

}  // namespace qv
