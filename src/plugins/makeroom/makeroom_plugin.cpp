#include "plugins/makeroom/makeroom_plugin.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "base/log.h"
#include "plugins/support/players.h"

namespace qv {

MakeroomPlugin::MakeroomPlugin()
    : PluginWith("Admin slot reservation",
                 {.name = "makeroom",
                  .description = "Kicks lowest-level player to make room for "
                                 "admins",
                  .after_plugins = {"admin"}}) {
    on({"EVT_CLIENT_AUTH"}, &MakeroomPlugin::player_joined);
    // Admins who were there before the bot started are announced only when they reconnect now.
    on({"EVT_GAME_MAP_CHANGE"}, [this](const Event&, const BotContext& bot) {
        for (const Client& player : bot.clients.get_all()) is_handled_[visit_of(player)] = true;
    });
}

void MakeroomPlugin::on_startup() {
    log::info("MakeRoom plugin started", {{"min_admin_level", settings().min_admin_level},
                                          {"max_players", settings().max_players}});
}

void MakeroomPlugin::player_joined(const Event& event, const BotContext& bot) {
    const auto admin = identified_player(event, bot);
    if (!admin || admin->banned || admin->level() < settings().min_admin_level) return;
    // The event repeats at each map change; make room only once per connection.
    if (std::exchange(is_handled_[visit_of(*admin)], true)) return;
    const std::uint64_t limit = settings().max_players;
    if (limit == 0 || bot.clients.count() < limit) return;
    const auto player = lowest_player(bot, *admin);
    if (!player) return;
    log::info(
        "Making room for admin by kicking lowest-level player",
        {{"admin", *admin->cid}, {"kicked", player->name}, {"kicked_level", player->level()}});
    tell_and_kick(bot, visit_of(*player).slot, "^1Server is full. Making room for an admin.",
                  "Making room for admin");
}

std::optional<Client> MakeroomPlugin::lowest_player(const BotContext& bot,
                                                    const Client& admin) const {
    std::vector<Client> players = bot.clients.get_all();
    std::erase_if(players, [&](const Client& player) {
        return player.cid == admin.cid || player.level() >= settings().min_admin_level;
    });
    const auto lowest = std::ranges::min_element(players, {}, &Client::level);
    if (lowest == players.end()) return std::nullopt;
    return *lowest;
}

}  // namespace qv
