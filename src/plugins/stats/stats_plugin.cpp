#include "plugins/stats/stats_plugin.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstddef>
#include <functional>
#include <utility>
#include <vector>

#include "base/log.h"
#include "base/text.h"
#include "plugins/support/players.h"

namespace qv {
namespace {

constexpr std::size_t max_listed_slots = 5;
constexpr std::string_view no_stats = "^7No stats recorded yet.";

}  // namespace

StatsPlugin::StatsPlugin()
    : PluginWith("Kill statistics",
                 {.name = "stats",
                  .description = "Counts kills and deaths for !stats and !topstats by slot, not by "
                                 "player, until the bot restarts",
                  .after_plugins = {"admin"}}) {
    on({"EVT_CLIENT_KILL"}, [this](const Event& event, const auto&) { count(event, false); });
    on({"EVT_CLIENT_KILL_TEAM"}, [this](const Event& event, const auto&) { count(event, true); });
    on({"EVT_CLIENT_SAY", "EVT_CLIENT_TEAM_SAY"}, &StatsPlugin::on_chat);
}

void StatsPlugin::on_startup() {
    log::info("Stats plugin started");
}

double StatsPlugin::Counters::ratio() const {
    return static_cast<double>(kills) / static_cast<double>(std::max<std::uint64_t>(deaths, 1));
}

void StatsPlugin::count(const Event& event, bool is_team_kill) {
    if (!event.kill()) return;
    if (event.client_id) {
        Counters& killer = by_slot_[*event.client_id];
        ++killer.kills;
        if (is_team_kill) ++killer.team_kills;
    }
    if (event.target_id) ++by_slot_[*event.target_id].deaths;
}

void StatsPlugin::on_chat(const Event& event, const BotContext& bot) {
    const std::string* text = event.text();
    if (!text || !event.client_id) return;
    const std::string caller = slot_text(*event.client_id);
    if (text->starts_with("!stats")) {
        const auto own = by_slot_.find(*event.client_id);
        if (own == by_slot_.end()) return bot.message(caller, no_stats);
        const Counters& counters = own->second;
        bot.message(caller, fmt::format("^3Stats: ^7Kills: {} Deaths: {} K/D: {:.2f} TK: {}",
                                        counters.kills, counters.deaths, counters.ratio(),
                                        counters.team_kills));
    } else if (text->starts_with("!topstats")) {
        if (by_slot_.empty()) return bot.message(caller, no_stats);
        bot.say("^3Top Players: " + top_slots());
    }
}

std::string StatsPlugin::top_slots() const {
    std::vector<std::pair<std::int64_t, Counters>> slots(by_slot_.begin(), by_slot_.end());
    std::ranges::stable_sort(slots, std::greater(),
                             [](const auto& slot) { return slot.second.kills; });
    std::vector<std::string> entries;
    for (const auto& [slot, counters] : slots) {
        if (entries.size() == max_listed_slots) break;
        entries.push_back(fmt::format("^3{}. ^7#{} - K:{} D:{} K/D:{:.2f}", entries.size() + 1,
                                      slot, counters.kills, counters.deaths, counters.ratio()));
    }
    return join(entries, " | ");
}

}  // namespace qv
