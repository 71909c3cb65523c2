#pragma once

#include <cstdint>
#include <string>

#include "plugins/support/built_in_plugin.h"
#include "plugins/support/per_player.h"

namespace qv {

struct SpawnkillSettings {
    std::int64_t grace_period_secs = 3;
    std::uint32_t max_spawnkills = 3;
    std::string action = "warn";
    std::uint32_t tempban_duration = 5;

    static auto table() {
        return std::tuple(
            setting("grace_period_secs", &SpawnkillSettings::grace_period_secs,
                    "Grace period (seconds)",
                    "Kills within this time after the victim spawned count as spawn kills"),
            setting("max_spawnkills", &SpawnkillSettings::max_spawnkills, "Spawn kill limit",
                    "Number of spawn kills in a round at which the action is applied. Earlier ones "
                    "get a reminder. 0 applies it at the first"),
            setting("action", &SpawnkillSettings::action, "Action",
                    "Penalty for reaching the spawn kill limit")
                .choices({"warn", "kick", "tempban"}),
            setting("tempban_duration", &SpawnkillSettings::tempban_duration,
                    "Ban duration (minutes)", "Used when the action is tempban"));
    }
};

// Penalises players who kill opponents just after they spawn.
class SpawnkillPlugin : public PluginWith<SpawnkillSettings> {
public:
    SpawnkillPlugin();
    void on_startup() override;
    void forget_players() override;

private:
    void player_spawned(const Event& event, const BotContext& bot);
    void player_killed(const Event& event, const BotContext& bot);
    void punish(const BotContext& bot, std::int64_t killer) const;

    PerPlayer<std::int64_t> spawn_times_;  // UNIX seconds
    PerPlayer<std::uint32_t> spawn_kills_;
};

}  // namespace qv
