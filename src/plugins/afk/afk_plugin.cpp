#include "plugins/afk/afk_plugin.h"

#include "base/log.h"

namespace qv {

AfkPlugin::AfkPlugin()
    : PluginWith("AFK detection",
                 {.name = "afk", .description = "Detects and handles AFK players"}) {
    on({"EVT_CLIENT_SAY", "EVT_CLIENT_TEAM_SAY", "EVT_CLIENT_KILL", "EVT_CLIENT_DAMAGE",
        "EVT_CLIENT_KILL_TEAM", "EVT_CLIENT_DAMAGE_TEAM"},
       &AfkPlugin::record_activity);
    on({"EVT_CLIENT_TEAM_CHANGE", "EVT_CLIENT_ITEM_PICKUP", "EVT_CLIENT_ACTION"},
       &AfkPlugin::refresh_activity);
    on({"EVT_GAME_ROUND_START"}, &AfkPlugin::remove_idle);
}

void AfkPlugin::on_startup() {
    log::info("AFK plugin started", {{"threshold", settings().afk_threshold_secs},
                                     {"min_players", settings().min_players}});
}

void AfkPlugin::record_activity(const Event& event, const BotContext& bot) {
    if (event.client_id) last_active_[visit_in(bot, *event.client_id)] = event.time;
}

void AfkPlugin::refresh_activity(const Event& event, const BotContext& bot) {
    if (!event.client_id) return;
    if (std::int64_t* last = last_active_.find(visit_in(bot, *event.client_id))) *last = event.time;
}

void AfkPlugin::remove_idle(const Event& event, const BotContext& bot) {
    // The game logs no kills in jump mode and freeze tag.
    const std::optional<std::string> game_type = bot.game.get().game_type;
    if (game_type == "9" || game_type == "10") return last_active_.clear();
    const std::int64_t limit = settings().afk_threshold_secs;
    if (limit <= 0 || bot.clients.count() < settings().min_players) return;
    for (const Client& player : bot.clients.get_all()) {
        const std::int64_t* last = last_active_.find(visit_of(player));
        // A player without any recorded activity may have just joined.
        if (!last || event.time - *last <= limit) continue;
        if (settings().move_to_spec) {
            bot.execute_on(player, "forceteam " + *player.cid + " spectator");
            bot.message(*player.cid, settings().afk_message);
        } else {
            bot.kick(*player.cid, "AFK");
        }
    }
}

}  // namespace qv
