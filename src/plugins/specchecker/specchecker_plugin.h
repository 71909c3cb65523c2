#pragma once

#include <cstdint>

#include "plugins/support/built_in_plugin.h"
#include "plugins/support/per_player.h"

namespace qv {

struct SpecCheckerSettings {
    std::int64_t max_spec_time = 300;
    std::uint64_t min_players = 8;
    std::int64_t warn_interval = 60;
    std::uint32_t immune_level = 20;

    static auto table() {
        return std::tuple(
            setting("max_spec_time", &SpecCheckerSettings::max_spec_time,
                    "Maximum spectator time (seconds)",
                    "Players who spectate for longer are kicked. Time with fewer than the minimum "
                    "players does not count. 0 is no limit"),
            setting("min_players", &SpecCheckerSettings::min_players, "Minimum players",
                    "Spectators are only checked when at least this many players are connected"),
            setting("warn_interval", &SpecCheckerSettings::warn_interval,
                    "Warning interval (seconds)",
                    "Time before the first warning and between warnings"),
            setting("immune_level", &SpecCheckerSettings::immune_level, "Immunity level",
                    "Players of this admin level or higher are never warned or kicked"));
    }
};

// Kicks long-time spectators while the server is busy. Checks on joins, team changes, and round
// starts and ends.
class SpecCheckerPlugin : public PluginWith<SpecCheckerSettings> {
public:
    SpecCheckerPlugin();
    void on_startup() override;
    void forget_players() override { spectators_.clear(); }

private:
    struct Spectating {
        std::int64_t since = 0;        // in busy seconds
        std::int64_t last_warned = 0;  // UNIX seconds
    };

    void count_busy_seconds(const Event& event, const BotContext& bot);
    void team_changed(const Event& event, const BotContext& bot);
    void check_all(const Event& event, const BotContext& bot);
    void check(const BotContext& bot, const Client& player, std::int64_t now);

    PerPlayer<Spectating> spectators_;
    std::int64_t busy_seconds_ = 0;  // with at least the minimum number of players
    bool is_busy_ = false;
    std::int64_t last_event_ = 0;  // UNIX seconds
};

}  // namespace qv
