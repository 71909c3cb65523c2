#include "plugins/firstkill/firstkill_plugin.h"

#include <fmt/format.h>

#include <utility>

#include "base/log.h"
#include "plugins/support/players.h"

namespace qv {

FirstkillPlugin::FirstkillPlugin()
    : PluginWith("First kill",
                 {.name = "firstkill", .description = "Announces the first kill of each round"}) {
    on({"EVT_CLIENT_KILL"}, &FirstkillPlugin::on_kill);
    on({"EVT_GAME_ROUND_START", "EVT_GAME_MAP_CHANGE"},
       [this](const Event&, const BotContext&) { first_kill_seen_ = false; });
}

void FirstkillPlugin::on_startup() {
    log::info("Firstkill plugin started");
}

void FirstkillPlugin::on_kill(const Event& event, const BotContext& bot) {
    if (std::exchange(first_kill_seen_, true)) return;
    if (!event.client_id || !event.target_id || event.client_id == event.target_id) return;
    const auto name = [&](std::int64_t slot) {
        const auto player = player_in(bot, slot);
        return player ? player->name : "Someone";
    };
    bot.say(fmt::format("^3FIRST KILL: ^2{} ^7killed ^2{}", name(*event.client_id),
                        name(*event.target_id)));
}

}  // namespace qv
