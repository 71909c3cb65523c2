#pragma once

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "plugins/commands/command_state.h"
#include "plugins/support/built_in_plugin.h"

namespace qv {

struct AdminSettings {
    std::vector<std::string> rules;
    std::map<std::string, std::string> spam_messages;

    static auto table() {
        return std::tuple(
            setting(
                "rules", &AdminSettings::rules, "Server rules",
                "Lines shown by !rules. If empty, the custom command \"rules\" is used instead"),
            setting("spam_messages", &AdminSettings::spam_messages, "Predefined messages",
                    "Messages that admins can send with !spam, by keyword"));
    }
};

// Runs the administration commands and kicks banned players when they join.
class AdminPlugin : public PluginWith<AdminSettings> {
public:
    explicit AdminPlugin(std::shared_ptr<CommandState> state = std::make_shared<CommandState>());
    void on_startup() override;

private:
    void settings_loaded() override;

    std::shared_ptr<CommandState> state_;
};

}  // namespace qv
