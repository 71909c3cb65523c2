#include "plugins/tk/tk_plugin.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/log.h"
#include "base/text.h"
#include "model/level.h"
#include "plugins/commands/command.h"
#include "plugins/commands/player_search.h"
#include "plugins/support/players.h"

namespace qv {
namespace {

constexpr std::int64_t damage_period = 5 * 60;  // seconds

}  // namespace

const TkPlugin::Command TkPlugin::commands[] = {
    {"forgive", "f", &TkPlugin::forgive},        {"forgiveall", "fa", &TkPlugin::forgive_all},
    {"forgivelist", "fl", &TkPlugin::list},      {"forgiveinfo", "fi", &TkPlugin::show_own_count},
    {"forgiveprev", "fp", &TkPlugin::show_last}, {"forgiveclear", "fc", &TkPlugin::clear_player},
};

TkPlugin::TkPlugin()
    : PluginWith("Team kills",
                 {.name = "tk",
                  .description =
                      "Penalizes team kills, and team damage if the game server has g_loghits 1",
                  .requires_plugins = {"admin"},
                  .after_plugins = {"admin"}}) {
    on({"EVT_CLIENT_KILL_TEAM"}, &TkPlugin::team_killed);
    on({"EVT_CLIENT_DAMAGE_TEAM"}, &TkPlugin::team_damaged);
    on({"EVT_CLIENT_SAY", "EVT_CLIENT_TEAM_SAY"}, &TkPlugin::run_command);
    on({"EVT_GAME_ROUND_START", "EVT_GAME_MAP_CHANGE"}, &TkPlugin::clear_records);
}

void TkPlugin::on_startup() {
    log::info("TK plugin started",
              {{"max_tk", settings().max_team_kills}, {"max_td", settings().max_team_damage}});
}

void TkPlugin::forget_players() {
    attackers_.clear();
    kills_by_victim_.clear();
}

void TkPlugin::team_killed(const Event& event, const BotContext& bot) {
    if (!event.kill() || !event.client_id) return;
    const Visit attacker = visit_in(bot, *event.client_id);
    Attacker& record = attackers_[attacker];
    ++record.team_kills;
    if (event.target_id) {
        const auto player = player_in(bot, attacker.slot);
        const std::string name = player ? player->name : "Player " + slot_text(attacker.slot);
        kills_by_victim_[visit_in(bot, *event.target_id)].push_back({name, attacker});
        bot.message(slot_text(*event.target_id),
                    fmt::format("^7{} ^1team killed ^7you! Type ^2!forgive ^7to forgive or stay "
                                "silent to punish.",
                                name));
    }
    log::info("Team kill recorded", {{"attacker", attacker.slot}, {"tk_count", record.team_kills}});

    const std::uint32_t unforgiven = count_unforgiven(attacker);
    if (settings().max_team_kills == 0 || unforgiven < settings().max_team_kills) return;
    log::warn("TK limit exceeded (unforgiven)",
              {{"attacker", attacker.slot}, {"unforgiven", unforgiven}});
    tell_and_kick(bot, attacker.slot,
                  fmt::format("^1You have been kicked for {} unforgiven team kills",
                              settings().max_team_kills),
                  "Too many team kills");
}

void TkPlugin::team_damaged(const Event& event, const BotContext& bot) {
    if (!event.kill() || !event.client_id) return;
    const std::int64_t slot = *event.client_id;
    Attacker& attacker = attackers_[visit_in(bot, slot)];
    // Capture the flag and team deathmatch have no rounds to clear the records.
    if (event.time - attacker.first_hit >= damage_period) {
        attacker.first_hit = event.time;
        attacker.team_damage = 0;
    }
    attacker.team_damage += event.kill()->damage;
    const float limit = settings().max_team_damage;
    if (limit <= 0 || attacker.team_damage < limit) return;
    log::warn("Team damage limit exceeded", {{"attacker", slot}, {"damage", attacker.team_damage}});
    tell_and_kick(bot, slot, "^1You have been kicked for excessive team damage",
                  "Excessive team damage");
}

void TkPlugin::clear_records(const Event&, const BotContext&) {
    forget_players();
    log::info("TK records cleared for new round");
}

std::uint32_t TkPlugin::count_unforgiven(const Visit& attacker) {
    std::uint32_t count = 0;
    for (const auto& [victim, kills] : kills_by_victim_) {
        count += std::ranges::count_if(kills, [&](const TeamKill& kill) {
            return kill.attacker == attacker && !kill.forgiven;
        });
    }
    return count;
}

void TkPlugin::run_command(const Event& event, const BotContext& bot) {
    if (!event.text() || !event.text()->starts_with('!') || !event.client_id) return;
    const std::string_view line = std::string_view(*event.text()).substr(1);
    const auto all = words(line);
    // "! forgive" is not a command.
    if (all.empty() || !line.starts_with(all.front())) return;
    const std::string word = lower(all.front());
    const auto command = std::ranges::find_if(
        commands, [&](const Command& row) { return word == row.name || word == row.short_name; });
    if (command == std::end(commands)) return;
    Client caller = player_in(bot, event.client_id).value_or(Client("", "Player"));
    caller.cid = slot_text(*event.client_id);
    (this->*command->run)(bot, caller, trim(line.substr(all.front().size())));
}

void TkPlugin::forgive(const BotContext& bot, const Client& caller, std::string_view) {
    TeamKills& kills = kills_by_victim_[visit_of(caller)];
    const auto latest = std::find_if(kills.rbegin(), kills.rend(),
                                     [](const TeamKill& kill) { return !kill.forgiven; });
    if (latest == kills.rend()) return bot.message(*caller.cid, "^7No one to forgive");
    latest->forgiven = true;
    bot.say(fmt::format("^7{} ^2has forgiven ^7{}", caller.name, latest->attacker_name));
}

void TkPlugin::forgive_all(const BotContext& bot, const Client& caller, std::string_view) {
    int count = 0;
    for (TeamKill& kill : kills_by_victim_[visit_of(caller)]) {
        if (!std::exchange(kill.forgiven, true)) ++count;
    }
    if (count == 0) return bot.message(*caller.cid, "^7Nothing to forgive");
    bot.say(fmt::format("^7{} ^2has forgiven all team kills ^7({} forgiven)", caller.name, count));
}

void TkPlugin::list(const BotContext& bot, const Client& caller, std::string_view) {
    TeamKills kills = kills_by_victim_[visit_of(caller)];
    if (kills.empty()) return bot.message(*caller.cid, "^7No team kills recorded against you");
    std::erase_if(kills, &TeamKill::forgiven);
    if (kills.empty()) return bot.message(*caller.cid, "^7No unforgiven team kills against you");
    bot.message(*caller.cid, "^3Unforgiven TKs against you:");
    for (std::size_t i = 0; i < kills.size(); ++i) {
        bot.message(*caller.cid, fmt::format("  ^7{}. ^1{}", i + 1, kills[i].attacker_name));
    }
}

void TkPlugin::show_own_count(const BotContext& bot, const Client& caller, std::string_view) {
    const std::uint32_t count = count_unforgiven(visit_of(caller));
    const std::uint32_t limit = settings().max_team_kills;
    std::string text = fmt::format("^7You have ^1{} ^7unforgiven TKs.", count);
    if (limit > 0) text += fmt::format(" ^3{} ^7more before kick.", limit - std::min(count, limit));
    bot.message(*caller.cid, text);
}

void TkPlugin::show_last(const BotContext& bot, const Client& caller, std::string_view) {
    const TeamKills& kills = kills_by_victim_[visit_of(caller)];
    if (kills.empty()) return bot.message(*caller.cid, "^7No one has team killed you");
    bot.message(*caller.cid, fmt::format("^7Last TK: ^3{} ^7({}^7)", kills.back().attacker_name,
                                         kills.back().forgiven ? "^2forgiven" : "^1not forgiven"));
}

void TkPlugin::clear_player(const BotContext& bot, const Client& caller,
                            std::string_view argument) {
    const auto refuse = [&](std::string_view why) { bot.message(*caller.cid, why); };
    if (caller.level() < level::moderator) return refuse(no_permission);
    if (argument.empty()) return refuse("Usage: !forgiveclear <player>");
    const std::vector<Client> found = find_connected(bot, argument);
    if (found.empty()) return refuse(fmt::format("^7No player found matching ^3{}", argument));
    if (found.size() > 1) {
        return refuse(fmt::format("^7Multiple matches for ^3{}^7. Be more specific.", argument));
    }
    const Visit player = visit_of(found.front());
    attackers_.erase(player.slot);
    for (auto& [victim, kills] : kills_by_victim_) {
        std::erase_if(kills, [&](const TeamKill& kill) { return kill.attacker == player; });
    }
    bot.say(fmt::format("^7TK records cleared for ^2{}", found.front().name));
}

}  // namespace qv
