#pragma once

#include <cstdint>
#include <map>
#include <string>

#include "plugins/support/built_in_plugin.h"
#include "plugins/support/per_player.h"

namespace qv {

struct SpreeSettings {
    std::uint32_t min_spree = 5;
    std::map<std::string, std::string> spree_messages = {
        {"5", "^2{name} ^7is on a ^3KILLING SPREE ^7(5 kills)!"},
        {"10", "^2{name} ^7is ^1UNSTOPPABLE ^7(10 kills)!"},
        {"15", "^2{name} ^7is ^1GODLIKE ^7(15 kills)!"},
        {"20", "^2{name} ^7is ^1LEGENDARY ^7(20 kills)!"},
    };

    static auto table() {
        return std::tuple(
            setting("min_spree", &SpreeSettings::min_spree, "Minimum spree length",
                    "The end of a spree is only announced if it had at least this many kills"),
            setting("spree_messages", &SpreeSettings::spree_messages, "Spree messages",
                    "Messages by number of kills without dying. Placeholder: {name}"));
    }
};

// Announces killing sprees and who ends them.
class SpreePlugin : public PluginWith<SpreeSettings> {
public:
    SpreePlugin();
    void on_startup() override;

private:
    void settings_loaded() override;
    void on_kill(const Event& event, const BotContext& bot);

    std::map<std::uint32_t, std::string> messages_;  // by kills
    PerPlayer<std::uint32_t> kills_;                 // since the last death
};

}  // namespace qv
