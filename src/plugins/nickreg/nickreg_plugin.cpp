#include "plugins/nickreg/nickreg_plugin.h"

#include "base/log.h"
#include "base/text.h"
#include "core/colors.h"
#include "plugins/support/players.h"

namespace qv {
namespace {

// The game removes blanks from the names of players.
std::string nickname_key(std::string_view name) {
    std::string key = lower(strip_colors(name));
    std::erase(key, ' ');
    return key;
}

}  // namespace

NickregPlugin::NickregPlugin()
    : PluginWith("Registered nicknames",
                 {.name = "nickreg",
                  .description = "Warns or kicks players who join with a nickname that you have "
                                 "registered for someone else",
                  .after_plugins = {"admin"}}) {
    on({"EVT_CLIENT_AUTH"}, &NickregPlugin::check);
}

void NickregPlugin::settings_loaded() {
    owners_.clear();
    for (const auto& [name, owner] : settings().nicknames) {
        const auto id =
            parse_number<std::int64_t>(owner.starts_with('@') ? owner.substr(1) : owner);
        if (id) {
            owners_[nickname_key(name)] = *id;
        } else {
            log::warn("NickReg: skipping nickname without an owner",
                      {{"nickname", name}, {"owner", owner}});
        }
    }
}

void NickregPlugin::on_startup() {
    log::info("NickReg plugin started");
}

std::optional<std::int64_t> NickregPlugin::owner_of(std::string_view name) const {
    const auto owner = owners_.find(nickname_key(name));
    return is_enabled() && owner != owners_.end() ? std::optional(owner->second) : std::nullopt;
}

void NickregPlugin::check(const Event& event, const BotContext& bot) {
    const auto player = identified_player(event, bot);
    if (!player) return;
    if (player->id <= 0 && !player->guid.empty()) return;  // checked once the store answers
    const auto owner = owner_of(player->name);
    if (!owner) return;
    if (owner == player->id) {
        log::info("Registered nickname owner authenticated",
                  {{"client", *player->cid}, {"name", player->name}});
        return;
    }
    log::info("Impostor using registered nickname",
              {{"client", *player->cid}, {"name", player->name}, {"db_id", player->id}});
    if (settings().warn_before_kick) {
        bot.message(*player->cid,
                    "^1WARNING: ^7This nickname is registered. Change your name or you will be "
                    "kicked.");
    } else {
        bot.kick(*player->cid, "Using a registered nickname");
    }
}

}  // namespace qv
