#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "plugins/support/built_in_plugin.h"
#include "plugins/support/per_player.h"

namespace qv {

struct TkSettings {
    std::uint32_t max_team_kills = 5;
    float max_team_damage = 300;

    static auto table() {
        return std::tuple(
            setting("max_team_kills", &TkSettings::max_team_kills, "Team kill limit",
                    "Unforgiven team kills in a round at which a player is kicked. 0 is no limit"),
            setting("max_team_damage", &TkSettings::max_team_damage, "Team damage limit",
                    "A player is kicked when hits on teammates in a round, or in five minutes of "
                    "a longer one, add up to this. Each counts as its weapon's number: 20 to 40 "
                    "hits make 300. 0 is no limit"));
    }
};

// Kicks players for repeated team kills or excessive team damage. Victims can forgive kills. The
// counts are reset at each round start and map change, the damage also every five minutes.
class TkPlugin : public PluginWith<TkSettings> {
public:
    TkPlugin();
    void on_startup() override;
    void forget_players() override;

private:
    struct Attacker {
        std::uint32_t team_kills = 0;
        float team_damage = 0;
        std::int64_t first_hit = 0;  // UNIX seconds
    };
    struct TeamKill {
        std::string attacker_name;
        Visit attacker;
        bool forgiven = false;
    };
    using TeamKills = std::vector<TeamKill>;  // oldest first

    struct Command {
        std::string_view name;
        std::string_view short_name;
        void (TkPlugin::*run)(const BotContext& bot, const Client& caller,
                              std::string_view argument);
    };
    static const Command commands[];

    void team_killed(const Event& event, const BotContext& bot);
    void team_damaged(const Event& event, const BotContext& bot);
    void clear_records(const Event& event, const BotContext& bot);
    void run_command(const Event& event, const BotContext& bot);

    void forgive(const BotContext& bot, const Client& caller, std::string_view argument);
    void forgive_all(const BotContext& bot, const Client& caller, std::string_view argument);
    void list(const BotContext& bot, const Client& caller, std::string_view argument);
    void show_own_count(const BotContext& bot, const Client& caller, std::string_view argument);
    void show_last(const BotContext& bot, const Client& caller, std::string_view argument);
    void clear_player(const BotContext& bot, const Client& caller, std::string_view argument);

    std::uint32_t count_unforgiven(const Visit& attacker);

    PerPlayer<Attacker> attackers_;
    // Kept after the victim leaves, because the kills still count against the attacker.
    std::map<Visit, TeamKills> kills_by_victim_;
};

}  // namespace qv
