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
        {"discord", "^7This server has no Discord link yet."},
    };

    static auto table() {
        return std::tuple(
            setting("commands", &CustomcommandsSettings::commands, "Commands",
                    "Command names, in lower case and without \"!\", and their replies"));
    }
};

// Replies to user-defined chat commands with fixed texts. "!rules" is left to the admin plugin when
// that has rules configured.
class CustomcommandsPlugin : public PluginWith<CustomcommandsSettings> {
public:
    explicit CustomcommandsPlugin(std::shared_ptr<const CommandState> state);
    void on_startup() override;

private:
    void on_chat(const Event& event, const BotContext& bot);

    const std::shared_ptr<const CommandState> state_;
};

}  // namespace qv
