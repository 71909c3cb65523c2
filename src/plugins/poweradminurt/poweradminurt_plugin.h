#pragma once

#include <memory>

#include "plugins/commands/command_state.h"
#include "plugins/support/built_in_plugin.h"

namespace qv {

// Runs the match-control commands.
class PowerAdminUrtPlugin : public PluginWith<NoSettings> {
public:
    explicit PowerAdminUrtPlugin(
        std::shared_ptr<CommandState> state = std::make_shared<CommandState>());
    void on_startup() override;

private:
    void remember_vote(const Event& event, const BotContext& bot);

    std::shared_ptr<CommandState> state_;
};

}  // namespace qv
