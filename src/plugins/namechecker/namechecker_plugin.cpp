#include "plugins/namechecker/namechecker_plugin.h"

#include "base/error.h"
#include "base/log.h"
#include "base/text.h"
#include "core/colors.h"
#include "model/level.h"
#include "plugins/support/forbidden_texts.h"
#include "plugins/support/penalties.h"
#include "plugins/support/players.h"

namespace qv {
namespace {

// Equal for names that look the same in the game.
std::string normalized_name(std::string_view name) {
    return lower(strip_color_codes(name));
}

bool have_same_name(const Client& player, std::string_view name, const Client& other) {
    // After a client crash, the player's old connection lingers in another slot. While its GUID is
    // unknown, only another address shows that it is somebody else's.
    const bool is_same_player = other.cid == player.cid ||
                                (!player.guid.empty() && other.guid == player.guid) ||
                                !is_other_player(player, other.guid, other.ip);
    return !is_same_player && normalized_name(other.name) == normalized_name(name);
}

// Whether the player may take the other's name. Lower levels do not count, because anybody can
// register as a user and could then have guests kicked.
bool outranks(const Client& player, const Client& other) {
    return player.level() >= level::moderator && player.level() > other.level();
}

}  // namespace

NameCheckerPlugin::NameCheckerPlugin(const NickregPlugin& nicknames)
    : PluginWith("Name checker",
                 {.name = "namechecker",
                  .description = "Monitors and enforces player name policies (duplicates, "
                                 "forbidden names, name change limits)",
                  .games = {"iourt43"},
                  .after_plugins = {"admin"}}),
      nicknames_(nicknames) {
    on({"EVT_CLIENT_AUTH"}, &NameCheckerPlugin::check_joined);
    on({"EVT_CLIENT_NAME_CHANGE"}, &NameCheckerPlugin::check_new_name);
    settings_loaded();
}

void NameCheckerPlugin::settings_loaded() {
    forbidden_.clear();
    for (const std::string& entry : settings().forbidden_patterns) {
        try {
            forbidden_.push_back(NameCheckerSettings::compile(entry));
        } catch (const Error&) {
            // An invalid pattern is skipped.
        }
    }
}

void NameCheckerPlugin::on_startup() {
    log::info(
        "NameChecker plugin started — checking for forbidden names, duplicates, and name spam");
}

void NameCheckerPlugin::check_joined(const Event& event, const BotContext& bot) {
    const auto player = identified_player(event, bot);
    // A player who is not identified yet has no name to check.
    if (!player || (player->guid.empty() && player->name.empty())) return;
    kick_for_name(bot, *player, player->name);
}

void NameCheckerPlugin::check_new_name(const Event& event, const BotContext& bot) {
    const auto player = player_in(bot, event.client_id);
    if (!player) return;
    if (kick_for_name(bot, *player, event.text() ? *event.text() : player->name)) return;
    if (!changes_too_often(*player, event.time)) return;
    log::warn("NameChecker kicking player for name change spam", {{"player", player->name}});
    kick(bot, *player, "Too many name changes");
}

bool NameCheckerPlugin::kick_for_name(const BotContext& bot, const Client& player,
                                      std::string_view name) {
    const auto kick_for = [&](std::string_view reason, const Client& violator) {
        log::warn("NameChecker kicking player", {{"player", name}, {"reason", reason}});
        kick(bot, violator, reason);
    };
    if (first_match(forbidden_, strip_color_codes(name))) {
        kick_for("Forbidden player name", player);
        return true;
    }
    if (!settings().check_duplicates) return false;
    const auto owner = nicknames_.owner_of(name);
    if (owner && player.id <= 0 && !player.guid.empty()) return false;  // until the store answers
    for (const Client& other : bot.clients.get_all()) {
        if (!have_same_name(player, name, other) || kicked_.find(visit_of(other))) continue;
        const bool keeps_name =
            owner == player.id || (owner != other.id && outranks(player, other));
        kick_for("Duplicate player name", keeps_name ? other : player);
        if (!keeps_name) return true;
    }
    return false;
}

bool NameCheckerPlugin::changes_too_often(const Client& player, std::int64_t now) {
    std::deque<std::int64_t>& times = change_times_[visit_of(player)];
    while (!times.empty() && now - times.front() >= settings().name_change_window) {
        times.pop_front();
    }
    times.push_back(now);
    return times.size() > settings().max_name_changes;
}

void NameCheckerPlugin::kick(const BotContext& bot, const Client& player, std::string_view reason) {
    kicked_[visit_of(player)] = true;
    const std::string text = "^1" + std::string(reason);
    if (tell_and_kick(bot, *slot_number(*player.cid), text, reason) == Delivery::cancelled) return;
    record_penalty(bot, PenaltyType::Kick, player.id, reason, info().name);
}

}  // namespace qv
