#include "plugins/spree/spree_plugin.h"

#include <fmt/format.h>

#include <utility>

#include "base/log.h"
#include "base/text.h"
#include "plugins/support/players.h"

namespace qv {

SpreePlugin::SpreePlugin()
    : PluginWith("Killing sprees", {.name = "spree", .description = "Announces killing sprees"}) {
    on({"EVT_CLIENT_KILL"}, &SpreePlugin::on_kill);
    on({"EVT_CLIENT_KILL_TEAM"},
       [this](const Event& event, const BotContext&) { kills_.erase(event.target_id.value()); });
    on({"EVT_GAME_ROUND_START", "EVT_GAME_MAP_CHANGE"},
       [this](const Event&, const BotContext&) { kills_.clear(); });
}

void SpreePlugin::settings_loaded() {
    messages_.clear();
    for (const auto& [kills, message] : settings().spree_messages) {
        if (const auto number = parse_number<std::uint32_t>(kills)) messages_[*number] = message;
    }
}

void SpreePlugin::on_startup() {
    log::info("Spree plugin started", {{"min_spree", settings().min_spree}});
}

void SpreePlugin::on_kill(const Event& event, const BotContext& bot) {
    if (!event.target_id || event.client_id == event.target_id) return;
    if (!event.client_id) return kills_.erase(*event.target_id);  // killed by the world
    const std::int64_t killer = *event.client_id;
    const std::int64_t victim = *event.target_id;

    const auto message = messages_.find(++kills_[visit_in(bot, killer)]);
    if (message != messages_.end()) {
        bot.say(replace_all(message->second, "{name}", player_name(bot, killer)));
    }
    const std::uint32_t ended = std::exchange(kills_[visit_in(bot, victim)], 0);
    if (ended > 0 && ended >= settings().min_spree) {
        bot.say(fmt::format("^2{} ^7ended ^2{}^7's killing spree ({} kills)!",
                            player_name(bot, killer), player_name(bot, victim), ended));
    }
}

}  // namespace qv
