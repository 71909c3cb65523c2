#pragma once

#include <map>
#include <memory>
#include <string>

#include "plugins/commands/command_state.h"
#include "plugins/support/built_in_plugin.h"

namespace qv {

struct CustomcommandsSettings {
    std::map<std::string, std::string> commands = {
        {"rules", "^7Server rules: No cheating, no racism, respect admins."},
        {"discord", "^7Join our Discord: https://discord.gg/example"},
    };

    static auto table() {
        return std::tuple(setting("commands", &CustomcommandsSettings::commands, "Commands",
                                  "Each word, in small letters, with the answer to it: who types "
                                  "!rules gets the answer of \"rules\""));
    }
};

// Answers the administrator's own chat commands with his texts. "!rules" is left to the admin
// plugin when that has been given rules.
class CustomcommandsPlugin : public PluginWith<CustomcommandsSettings> {
public:
    explicit CustomcommandsPlugin(std::shared_ptr<const CommandState> state);
    void on_startup() override;

private:
    void answer(const Event& event, const BotContext& bot);

    const std::shared_ptr<const CommandState> state_;
};

}  // namespace qv
