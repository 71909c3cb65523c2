#pragma once

#include <cstdint>
#include <string>

#include "plugins/support/built_in_plugin.h"
#include "plugins/support/per_player.h"

namespace qv {

struct AfkSettings {
    std::int64_t afk_threshold_secs = 600;
    std::uint32_t min_players = 4;
    bool move_to_spec = true;
    std::string afk_message = "^7AFK: You have been inactive too long";

    static auto table() {
        return std::tuple(
            setting("afk_threshold_secs", &AfkSettings::afk_threshold_secs, "Idle time (seconds)",
                    "Time without chatting or playing before a player counts as AFK. Waiting after "
                    "a death counts too: below 600, people who play are removed. 0 is no limit"),
            setting("min_players", &AfkSettings::min_players, "Minimum players",
                    "AFK players are only handled when at least this many players are connected"),
            setting("move_to_spec", &AfkSettings::move_to_spec, "Move to spectators",
                    "If disabled, AFK players are kicked instead"),
            setting("afk_message", &AfkSettings::afk_message, "AFK message",
                    "Private message sent to a player who is moved to the spectators"));
    }
};

// Moves idle players to the spectators, or kicks them, at each round start.
class AfkPlugin : public PluginWith<AfkSettings> {
public:
    AfkPlugin();
    void on_startup() override;
    void forget_players() override { last_active_.clear(); }

private:
    void record_activity(const Event& event, const BotContext& bot);
    // For events that do not start the measurement for a player who has only joined.
    void refresh_activity(const Event& event, const BotContext& bot);
    void remove_idle(const Event& event, const BotContext& bot);

    PerPlayer<std::int64_t> last_active_;  // UNIX seconds
};

}  // namespace qv
