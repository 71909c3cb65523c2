#pragma once

#include <cstdint>
#include <string>

#include "plugins/support/built_in_plugin.h"
#include "plugins/support/per_player.h"

namespace qv {

struct AfkSettings {
    std::int64_t afk_threshold_secs = 300;
    std::uint32_t min_players = 4;
    bool move_to_spec = true;
    std::string afk_message = "^7AFK: You have been inactive too long";

    static auto table() {
        return std::tuple(
            setting("afk_threshold_secs", &AfkSettings::afk_threshold_secs, "Idle time (seconds)",
                    "A player who neither chats nor hits anyone for this long is idle"),
            setting("min_players", &AfkSettings::min_players, "Minimum players",
                    "With fewer players on the server, everybody may be idle"),
            setting("move_to_spec", &AfkSettings::move_to_spec, "Move to the spectators",
                    "When off, idle players are kicked instead"),
            setting("afk_message", &AfkSettings::afk_message, "Message",
                    "Sent privately to a player who was moved"));
    }
};

// Moves idle players to the spectators, or kicks them, at each round start.
class AfkPlugin : public PluginWith<AfkSettings> {
public:
    AfkPlugin();
    void on_startup() override;

private:
    void record_activity(const Event& event, const BotContext& bot);
    void remove_idle(const Event& event, const BotContext& bot);

    PerPlayer<std::int64_t> last_active_;  // UNIX seconds
};

}  // namespace qv
