#include "plugins/xlrstats/xlrstats_plugin.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstddef>
#include <functional>
#include <string>
#include <vector>

#include "base/log.h"
#include "base/text.h"
#include "plugins/support/players.h"

namespace qv {
namespace {

constexpr std::size_t max_ranked_players = 10;

struct Counters {
    std::string name;
    std::int64_t kills = 0;
    std::int64_t deaths = 0;
    double skill = 1000;

    double ratio() const {
        return static_cast<double>(kills) / static_cast<double>(std::max<std::int64_t>(deaths, 1));
    }
};

std::int64_t counter(const Client& player, std::string_view variable) {
    const Json* value = player.get_var("xlrstats", variable);
    return value && value->is_number_integer() ? value->get<std::int64_t>() : 0;
}

void increment(const BotContext& bot, std::int64_t slot, std::string_view variable) {
    bot.clients.update(slot_text(slot), [&](Client& player) {
        player.set_var("xlrstats", variable, counter(player, variable) + 1);
    });
}

Counters counters_of(const Client& player) {
    Counters counters{player.name, counter(player, "kills"), counter(player, "deaths")};
    const Json* skill = player.get_var("xlrstats", "skill");
    if (skill && skill->is_number()) counters.skill = skill->get<double>();
    return counters;
}

}  // namespace

XlrstatsPlugin::XlrstatsPlugin()
    : PluginWith("Rankings",
                 {.name = "xlrstats",
                  .description = "Counts kills and deaths for !xlrstats until the player leaves. "
                                 "Stores nothing and calculates no skill",
                  .storage_tables = {"xlr_playerstats"}}) {
    on({"EVT_CLIENT_KILL"}, &XlrstatsPlugin::count);
    on({"EVT_CLIENT_SAY", "EVT_CLIENT_TEAM_SAY"}, &XlrstatsPlugin::on_chat);
}

void XlrstatsPlugin::on_startup() {
    log::info("XLRstats plugin started",
              {{"kill_bonus", settings().kill_bonus}, {"min_kills", settings().min_kills}});
}

void XlrstatsPlugin::count(const Event& event, const BotContext& bot) {
    if (!event.client_id || !event.target_id || event.client_id == event.target_id) return;
    increment(bot, *event.client_id, "kills");
    increment(bot, *event.target_id, "deaths");
}

void XlrstatsPlugin::on_chat(const Event& event, const BotContext& bot) {
    const std::string* text = event.text();
    if (!text || !text->starts_with('!') || !event.client_id) return;
    const auto typed = words(std::string_view(*text).substr(1));
    const std::string command = typed.empty() ? "" : lower(typed.front());
    if (command == "xlrstats" || command == "xlr") {
        if (const auto player = player_in(bot, event.client_id)) show_own(bot, *player);
    } else if (command == "topstats" || command == "xlrtopstats") {
        show_ranking(bot, slot_text(*event.client_id));
    }
}

void XlrstatsPlugin::show_own(const BotContext& bot, const Client& player) const {
    const Counters own = counters_of(player);
    bot.message(*player.cid, fmt::format("^3XLR Stats ^7for ^2{}: ^7Kills:^2{} ^7Deaths:^2{} "
                                         "^7Ratio:^2{:.2f} ^7Skill:^2{:.0f}",
                                         own.name, own.kills, own.deaths, own.ratio(), own.skill));
}

void XlrstatsPlugin::show_ranking(const BotContext& bot, std::string_view caller) const {
    std::vector<Counters> ranked;
    for (const Client& player : bot.clients.get_all()) {
        Counters counters = counters_of(player);
        if (counters.kills >= settings().min_kills) ranked.push_back(std::move(counters));
    }
    if (ranked.empty()) {
        return bot.message(caller,
                           fmt::format("^3Top Stats: ^7No players with {} or more kills yet",
                                       settings().min_kills));
    }
    std::ranges::stable_sort(ranked, std::greater(), &Counters::skill);
    bot.message(caller, "^3--- Top Players by Skill ---");
    for (std::size_t i = 0; i < std::min(ranked.size(), max_ranked_players); ++i) {
        const Counters& player = ranked[i];
        bot.message(caller, fmt::format("^7{}. ^2{} ^7- Skill:^3{:.0f} ^7K:^2{} ^7D:^1{} "
                                        "^7R:^3{:.2f}",
                                        i + 1, player.name, player.skill, player.kills,
                                        player.deaths, player.ratio()));
    }
}

}  // namespace qv
