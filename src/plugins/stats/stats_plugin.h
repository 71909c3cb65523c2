#pragma once

#include <cstdint>
#include <map>
#include <string>

#include "plugins/support/built_in_plugin.h"

namespace qv {

// Counts kills and deaths by slot for as long as the bot runs: "!stats" and "!topstats".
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

    void count(const Event& event, bool is_team_kill);
    void on_chat(const Event& event, const BotContext& bot);
    std::string top_slots() const;

    std::map<std::int64_t, Counters> by_slot_;
};

}  // namespace qv
