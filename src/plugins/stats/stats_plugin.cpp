#include "plugins/stats/stats_plugin.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstddef>
#include <functional>
#include <utility>
#include <vector>

#include "base/log.h"
#include "base/text.h"
#include "core/chat_lines.h"
#include "plugins/support/players.h"

namespace qv {
namespace {

constexpr std::size_t max_top_players = 5;
constexpr std::string_view no_stats = "^7No stats recorded yet.";

}  // namespace

StatsPlugin::StatsPlugin()
    : PluginWith("Kill statistics",
                 {.name = "stats",
                  .description = "Counts kills and deaths for !stats and !topstats until the "
                                 "player leaves",
                  .after_plugins = {"admin"}}) {
    on({"EVT_CLIENT_KILL"},
       [this](const Event& event, const auto& bot) { count(event, bot, false); });
    on({"EVT_CLIENT_KILL_TEAM"},
       [this](const Event& event, const auto& bot) { count(event, bot, true); });
    on({"EVT_CLIENT_SAY", "EVT_CLIENT_TEAM_SAY"}, &StatsPlugin::on_chat);
}

void StatsPlugin::on_startup() {
    log::info("Stats plugin started");
}

double StatsPlugin::Counters::ratio() const {
    return static_cast<double>(kills) / static_cast<double>(std::max<std::uint64_t>(deaths, 1));
}

void StatsPlugin::count(const Event& event, const BotContext& bot, bool is_team_kill) {
    if (!event.kill()) return;
    if (event.client_id) {
        Counters& killer = counters_[visit_in(bot, *event.client_id)];
        ++killer.kills;
        if (is_team_kill) ++killer.team_kills;
    }
    if (event.target_id) ++counters_[visit_in(bot, *event.target_id)].deaths;
}

void StatsPlugin::on_chat(const Event& event, const BotContext& bot) {
    const std::string* text = event.text();
    if (!text || !event.client_id) return;
    const std::string caller = slot_text(*event.client_id);
    if (text->starts_with("!stats")) {
        const Counters* own = counters_.find(visit_in(bot, *event.client_id));
        if (!own) return bot.message(caller, no_stats);
        bot.message(caller, fmt::format("^3Stats: ^7Kills: {} Deaths: {} K/D: {:.2f} TK: {}",
                                        own->kills, own->deaths, own->ratio(), own->team_kills));
    } else if (text->starts_with("!topstats")) {
        const std::string top = top_players(bot);
        if (top.empty()) return bot.message(caller, no_stats);
        for (const std::string& line : chat_lines("^3Top Players: " + top)) bot.say(line);
    }
}

std::string StatsPlugin::top_players(const BotContext& bot) {
    std::vector<std::pair<std::string, Counters>> players;
    for (const Client& player : bot.clients.get_all()) {
        const Counters* counters = counters_.find(visit_of(player));
        if (counters) players.emplace_back(player.name, *counters);
    }
    std::ranges::stable_sort(players, std::greater(),
                             [](const auto& player) { return player.second.kills; });
    std::vector<std::string> entries;
    for (const auto& [name, counters] : players) {
        if (entries.size() == max_top_players) break;
        entries.push_back(fmt::format("^3{}. ^7{}^7 - K:{} D:{} K/D:{:.2f}", entries.size() + 1,
                                      name, counters.kills, counters.deaths, counters.ratio()));
    }
    return join(entries, " | ");
}

}  // namespace qv
