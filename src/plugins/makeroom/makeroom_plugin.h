#pragma once

#include <cstdint>
#include <optional>

#include "plugins/support/built_in_plugin.h"
#include "plugins/support/per_player.h"

namespace qv {

struct MakeroomSettings {
    std::uint64_t max_players = 32;
    std::uint32_t min_admin_level = 20;

    static auto table() {
        return std::tuple(
            setting("max_players", &MakeroomSettings::max_players, "Server slots",
                    "Number of players at which the server counts as full. 0 is no limit"),
            setting("min_admin_level", &MakeroomSettings::min_admin_level, "Minimum admin level",
                    "When a player of this level or higher fills the server, a player below this "
                    "level is kicked"));
    }
};

// Keeps a slot free: when an admin fills the server, the player with the lowest level is kicked.
class MakeroomPlugin : public PluginWith<MakeroomSettings> {
public:
    MakeroomPlugin();
    void on_startup() override;

private:
    void player_joined(const Event& event, const BotContext& bot);
    std::optional<Client> lowest_player(const BotContext& bot, const Client& admin) const;

    PerPlayer<bool> is_handled_;
};

}  // namespace qv
