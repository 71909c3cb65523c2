#include "plugins/specchecker/specchecker_plugin.h"

#include <fmt/format.h>

#include "base/log.h"
#include "plugins/support/players.h"

namespace qv {

SpecCheckerPlugin::SpecCheckerPlugin()
    : PluginWith("Spectator checker",
                 {.name = "specchecker",
                  .description = "Kicks idle spectators when the server is busy to free slots for "
                                 "active players",
                  .games = {"iourt43"},
                  .after_plugins = {"admin"}}) {
    on({"EVT_CLIENT_TEAM_CHANGE", "EVT_CLIENT_TEAM_CHANGE2", "EVT_CLIENT_JOIN"},
       &SpecCheckerPlugin::team_changed);
    on({"EVT_CLIENT_AUTH"}, &SpecCheckerPlugin::check_all);
    on({"EVT_CLIENT_DISCONNECT"}, &SpecCheckerPlugin::count_busy_seconds);
    on({"EVT_GAME_ROUND_START", "EVT_GAME_ROUND_END"}, &SpecCheckerPlugin::check_all);
}

void SpecCheckerPlugin::on_startup() {
    log::info(
        fmt::format("SpecChecker plugin started — max_spec_time={}s, min_players={}, "
                    "immune_level={}",
                    settings().max_spec_time, settings().min_players, settings().immune_level));
}

void SpecCheckerPlugin::count_busy_seconds(const Event& event, const BotContext& bot) {
    if (is_busy_) busy_seconds_ += event.time - last_event_;
    is_busy_ = bot.clients.count() >= settings().min_players;
    last_event_ = event.time;
}

void SpecCheckerPlugin::team_changed(const Event& event, const BotContext& bot) {
    if (event.client_id) {
        if (!player_in(bot, event.client_id)) return;
        spectators_.erase(*event.client_id);
    }
    check_all(event, bot);
}

void SpecCheckerPlugin::check_all(const Event& event, const BotContext& bot) {
    count_busy_seconds(event, bot);
    if (settings().max_spec_time <= 0) return spectators_.clear();
    if (!is_busy_) return;
    for (const Client& player : bot.clients.get_all()) check(bot, player, event.time);
}

void SpecCheckerPlugin::check(const BotContext& bot, const Client& player, std::int64_t now) {
    const Visit visit = visit_of(player);
    if (player.team != Team::Spectator) return spectators_.erase(visit.slot);
    if (is_immune(player, settings().immune_level)) return;

    Spectating* spectating = spectators_.find(visit);
    if (!spectating) spectating = &(spectators_[visit] = {.since = busy_seconds_});
    const std::int64_t duration = busy_seconds_ - spectating->since;
    if (duration >= settings().max_spec_time) {
        log::warn("SpecChecker kicking idle spectator",
                  {{"player", player.name}, {"duration", duration}});
        tell_and_kick(bot, visit.slot,
                      "^1You have been kicked for spectating too long on a full server",
                      "Idle spectator (server full)");
        spectators_.erase(visit.slot);
    } else if (duration > settings().warn_interval &&
               now - spectating->last_warned >= settings().warn_interval) {
        bot.message(*player.cid,
                    fmt::format("^3WARNING: ^7You will be kicked for spectating in ^1{} "
                                "^7seconds. Join a team!",
                                settings().max_spec_time - duration));
        spectating->last_warned = now;
    }
}

}  // namespace qv
