#pragma once

#include <cstdint>

#include "plugins/support/built_in_plugin.h"
#include "plugins/support/per_player.h"

namespace qv {

struct HeadshotCounterSettings {
    double warn_ratio = 0.7;
    double ban_ratio = 0.85;
    std::uint32_t min_kills = 15;
    std::uint32_t ban_duration = 60;
    std::uint32_t announce_interval = 10;

    static auto table() {
        using S = HeadshotCounterSettings;
        return std::tuple(
            setting("warn_ratio", &S::warn_ratio, "Warning ratio",
                    "Headshots among a player's kills from which he is warned, once: 0.7 is 70 %")
                .steps(0.01),
            setting("ban_ratio", &S::ban_ratio, "Ban ratio",
                    "Headshots among a player's kills from which he is banned for a while")
                .steps(0.01),
            setting("min_kills", &S::min_kills, "Minimum kills",
                    "Players with fewer kills are not checked"),
            setting("ban_duration", &S::ban_duration, "Length of the ban (minutes)",
                    "How long an automatic ban lasts"),
            setting("announce_interval", &S::announce_interval, "Announced streaks",
                    "Every so many headshots in a row are announced; 0 announces none"));
    }
};

// Counts headshots, announces streaks, and temporarily bans players with an implausible ratio.
class HeadshotCounterPlugin : public PluginWith<HeadshotCounterSettings> {
public:
    HeadshotCounterPlugin();
    void on_startup() override;

private:
    struct Record {
        std::uint32_t kills = 0;
        std::uint32_t headshots = 0;
        std::uint32_t streak = 0;
        std::uint32_t best_streak = 0;
        bool warned = false;

        double ratio() const { return kills == 0 ? 0 : static_cast<double>(headshots) / kills; }
    };

    void count(const Event& event, const BotContext& bot);
    void check_ratio(const BotContext& bot, std::int64_t killer, Record& record);
    void on_chat(const Event& event, const BotContext& bot);

    PerPlayer<Record> records_;
};

}  // namespace qv
