#pragma once

#include <map>
#include <string>

#include "plugins/built_in_plugin.h"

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

// Answers the administrator's own chat commands with his texts.
class CustomcommandsPlugin : public PluginWith<CustomcommandsSettings> {
public:
    CustomcommandsPlugin();
    void on_startup() override;

private:
    void answer(const Event& event, const BotContext& bot);
};

}  // namespace qv
