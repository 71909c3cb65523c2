#include "plugins/spawnkill/spawnkill_plugin.h"

#include <fmt/format.h>

#include "base/log.h"
#include "plugins/support/players.h"

namespace qv {

SpawnkillPlugin::SpawnkillPlugin()
    : PluginWith("Spawn kills", {.name = "spawnkill",
                                 .description = "Detects and punishes spawn killing",
                                 .games = {"iourt43"}}) {
    on({"EVT_CLIENT_SPAWN"}, &SpawnkillPlugin::player_spawned);
    on({"EVT_CLIENT_KILL"}, &SpawnkillPlugin::player_killed);
    on({"EVT_GAME_ROUND_START", "EVT_GAME_MAP_CHANGE"},
       [this](const Event&, const BotContext&) { forget_players(); });
}

void SpawnkillPlugin::on_startup() {
    log::info("Spawnkill plugin started", {{"grace_period", settings().grace_period_secs},
                                           {"max", settings().max_spawnkills},
                                           {"action", settings().action}});
}

void SpawnkillPlugin::forget_players() {
    spawn_times_.clear();
    spawn_kills_.clear();
}

void SpawnkillPlugin::player_spawned(const Event& event, const BotContext& bot) {
    if (event.client_id) spawn_times_[visit_in(bot, *event.client_id)] = event.time;
}

void SpawnkillPlugin::player_killed(const Event& event, const BotContext& bot) {
    if (!event.client_id || !event.target_id || event.client_id == event.target_id) return;
    const std::int64_t* spawned = spawn_times_.find(visit_in(bot, *event.target_id));
    if (!spawned || event.time - *spawned > settings().grace_period_secs) return;
    const std::int64_t killer = *event.client_id;
    if (++spawn_kills_[visit_in(bot, killer)] < settings().max_spawnkills) {
        bot.message(slot_text(killer), "^3Please avoid spawn killing");
    } else {
        punish(bot, killer);
    }
}

void SpawnkillPlugin::punish(const BotContext& bot, std::int64_t killer) const {
    const std::string cid = slot_text(killer);
    if (settings().action == "kick") {
        const std::string name = player_name(bot, killer);
        bot.kick(cid, "Too many spawn kills");
        bot.say(fmt::format("^2{} ^7was kicked for spawn killing", name));
    } else if (settings().action == "tempban") {
        bot.temp_ban(bot.player_in_slot(cid), "Spawn killing", settings().tempban_duration,
                     std::nullopt, info().name);
    } else {
        bot.message(cid, "^1WARNING: ^7Stop spawn killing!");
    }
}

}  // namespace qv
