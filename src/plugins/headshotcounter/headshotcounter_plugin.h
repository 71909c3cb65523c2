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
        const std::string no_effect = "Has no effect: the plugin never sees a headshot";
        return std::tuple(
            setting("warn_ratio", &S::warn_ratio, "Warning ratio", no_effect).steps(0.01),
            setting("ban_ratio", &S::ban_ratio, "Ban ratio", no_effect).steps(0.01),
            setting("min_kills", &S::min_kills, "Minimum kills", no_effect),
            setting("ban_duration", &S::ban_duration, "Ban duration (minutes)", no_effect),
            setting("announce_interval", &S::announce_interval, "Streak interval", no_effect));
    }
};

// Counts headshots, announces streaks, and temporarily bans players with an implausible ratio.
// The game's kill lines name no hit location, so no real kill counts as a headshot.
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
