#pragma once

#include <cstdint>

#include "plugins/support/built_in_plugin.h"

namespace qv {

struct XlrstatsSettings {
    double kill_bonus = 1.2;
    double assist_bonus = 0.5;
    std::uint32_t min_kills = 50;

    static auto table() {
        return std::tuple(setting("kill_bonus", &XlrstatsSettings::kill_bonus, "Kill bonus",
                                  "Has no effect: skill ratings are not calculated")
                              .steps(0.1),
                          setting("assist_bonus", &XlrstatsSettings::assist_bonus, "Assist bonus",
                                  "Has no effect: skill ratings are not calculated")
                              .steps(0.1),
                          setting("min_kills", &XlrstatsSettings::min_kills, "Minimum kills",
                                  "Number of kills required to appear in the ranking"));
    }
};

// Ranks the connected players: "!xlrstats" and "!xlrtopstats". The counters are player variables
// and are lost on disconnect.
class XlrstatsPlugin : public PluginWith<XlrstatsSettings> {
public:
    XlrstatsPlugin();
    void on_startup() override;

private:
    void count(const Event& event, const BotContext& bot);
    void on_chat(const Event& event, const BotContext& bot);
    void show_own(const BotContext& bot, const Client& player) const;
    void show_ranking(const BotContext& bot, std::string_view caller) const;
};

}  // namespace qv
