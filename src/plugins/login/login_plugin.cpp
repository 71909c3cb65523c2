#include "plugins/login/login_plugin.h"

#include <cstddef>

#include "base/log.h"
#include "base/password.h"
#include "base/text.h"
#include "plugins/support/players.h"

namespace qv {
namespace {

// Any player can make the event thread compute a hash, so it must be fast. The hash stays in memory
// and is dropped on disconnect.
constexpr int login_hash_cost = 6;

}  // namespace

LoginPlugin::LoginPlugin()
    : PluginWith("Admin login",
                 {.name = "login",
                  .description = "Protects nothing: admin commands work without !login",
                  .requires_plugins = {"admin"},
                  .after_plugins = {"admin"}}) {
    on({"EVT_CLIENT_SAY", "EVT_CLIENT_TEAM_SAY"}, &LoginPlugin::on_chat);
}

void LoginPlugin::on_startup() {
    log::info("Login plugin started", {{"min_level", settings().min_level}});
}

void LoginPlugin::on_chat(const Event& event, const BotContext& bot) {
    const std::string* text = event.text();
    const auto player = player_in(bot, event.client_id);
    if (!text || !text->starts_with('!') || !player) return;
    const std::size_t end = std::min(text->find(' '), text->size());
    const std::string command = lower(text->substr(1, end - 1));
    const std::string_view password = trim(std::string_view(*text).substr(end));
    if (command == "login") bot.message(*player->cid, log_in(bot, *player, password));
    if (command == "setpassword") bot.message(*player->cid, set_password(bot, *player, password));
}

std::string LoginPlugin::log_in(const BotContext& bot, const Client& player,
                                std::string_view password) {
    if (player.level() < settings().min_level) return "^7You don't need to login";
    if (password.empty()) return "Usage: !login <password>";
    const Json* hash = player.get_var(info().name, "password");
    if (!hash) return "^1No password set. Use !setpassword first";
    if (!password_matches(password, hash->get<std::string>())) return "^1Invalid password";
    bot.clients.update_same(*player.cid, player.serial,
                            [&](Client& live) { live.set_var(info().name, "logged_in", true); });
    return "^2Login successful";
}

std::string LoginPlugin::set_password(const BotContext& bot, const Client& player,
                                      std::string_view password) {
    if (password.empty()) return "Usage: !setpassword <password>";
    if (password.size() < 4) return "^1Password must be at least 4 characters";
    const std::string hash = hash_password(password, login_hash_cost);
    bot.clients.update_same(*player.cid, player.serial,
                            [&](Client& live) { live.set_var(info().name, "password", hash); });
    return "^2Password set successfully";
}

}  // namespace qv
