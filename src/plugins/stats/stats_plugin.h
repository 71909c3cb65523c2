#pragma once

#include <cstdint>
#include <string>

#include "plugins/support/built_in_plugin.h"
#include "plugins/support/per_player.h"

namespace qv {

// Counts each player's kills and deaths until they leave: "!stats" and "!topstats".
class StatsPlugin : public PluginWith<NoSettings> {
public:
    StatsPlugin();
    void on_startup() override;

private:
    struct Counters {
        std::uint64_t kills = 0;
        std::uint64_t deaths = 0;
        std::uint64_t team_kills = 0;

        double ratio() const;
    };

    void count(const Event& event, const BotContext& bot, bool is_team_kill);
    void on_chat(const Event& event, const BotContext& bot);
    std::string top_players(const BotContext& bot);  // empty when nobody has counters

    PerPlayer<Counters> counters_;
};

}  // namespace qv
