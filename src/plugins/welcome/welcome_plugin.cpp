#include "plugins/welcome/welcome_plugin.h"

#include <algorithm>
#include <cstddef>
#include <utility>

#include "base/log.h"
#include "base/text.h"
#include "plugins/support/players.h"

namespace qv {

WelcomePlugin::WelcomePlugin()
    : PluginWith("Welcome messages", {.name = "welcome",
                                      .description = "Greets new and returning players",
                                      .after_plugins = {"admin"}}) {
    on({"EVT_CLIENT_AUTH", "EVT_CLIENT_JOIN"}, &WelcomePlugin::greet);
    on({"EVT_CLIENT_SAY", "EVT_CLIENT_TEAM_SAY"}, &WelcomePlugin::on_chat);
}

void WelcomePlugin::on_startup() {
    log::info("Welcome plugin started");
}

std::string WelcomePlugin::format_message(std::string_view message, std::string_view name,
                                          std::optional<std::string_view> last_visit) {
    return replace_all(replace_all(message, "$name", name), "$last_visit",
                       last_visit.value_or("never"));
}

void WelcomePlugin::greet(const Event& event, const BotContext& bot) {
    const auto player = player_in(bot, event.client_id);
    if (!player || player->is_loading) return;
    if (std::exchange(is_welcomed_[visit_of(*player)], true)) return;
    if (player->banned) return;
    const log::Fields who = {{"client", *player->cid}, {"name", player->name}};
    if (!player->greeting.empty()) {
        bot.say(replace_all(player->greeting, "$name", player->name));
        log::info("Custom greeting displayed", who);
    } else if (player->last_visit) {
        const std::string last_visit = sql_time(*player->last_visit).substr(0, 16);
        bot.message(*player->cid,
                    format_message(settings().returning_player_message, player->name, last_visit));
        log::info("Welcome back message sent", who);
    } else {
        bot.message(*player->cid, format_message(settings().new_player_message, player->name, {}));
        log::info("Welcome message sent to new player", who);
    }
}

void WelcomePlugin::on_chat(const Event& event, const BotContext& bot) {
    const std::string* text = event.text();
    const auto player = player_in(bot, event.client_id);
    if (!text || !text->starts_with('!') || !player) return;
    const std::size_t end = std::min(text->find_first_of(" \t"), text->size());
    const std::string command = lower(text->substr(1, end - 1));
    if (command == "setgreeting") {
        const std::string_view greeting = trim(std::string_view(*text).substr(end));
        bot.message(*player->cid, set_greeting(bot, *player, greeting));
    } else if (command == "greeting") {
        bot.message(*player->cid, player->greeting.empty()
                                      ? "^7You have no custom greeting set. Use ^3!setgreeting "
                                        "<message> ^7to set one."
                                      : "^7Your greeting: ^3" + player->greeting);
    }
}

std::string WelcomePlugin::set_greeting(const BotContext& bot, const Client& player,
                                        std::string_view text) {
    if (text.empty()) {
        return "Usage: !setgreeting <message> — Use $name for your name. Use 'none' to clear.";
    }
    const bool is_cleared =
        equal_ignoring_ascii_case(text, "none") || equal_ignoring_ascii_case(text, "clear");
    const std::string greeting(is_cleared ? "" : text);
    if (player.id > 0) bot.storage.set_client_greeting(player.id, greeting);
    bot.clients.update_same(*player.cid, player.serial,
                            [&](Client& live) { live.greeting = greeting; });
    return is_cleared ? "^7Custom greeting cleared" : "^7Greeting set to: ^3" + greeting;
}

}  // namespace qv
