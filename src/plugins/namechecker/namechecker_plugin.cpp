#include "plugins/namechecker/namechecker_plugin.h"

#include <algorithm>

#include "base/error.h"
#include "base/log.h"
#include "base/text.h"
#include "core/colors.h"
#include "plugins/support/forbidden_texts.h"
#include "plugins/support/penalties.h"
#include "plugins/support/players.h"

namespace qv {
namespace {

// Equal for names that look the same in the game.
std::string normalized_name(std::string_view name) {
    return lower(strip_color_codes(name));
}

bool has_duplicate(const BotContext& bot, const Client& player, std::string_view name) {
    const std::string wanted = normalized_name(name);
    return std::ranges::any_of(bot.clients.get_all(), [&](const Client& other) {
        // After a client crash, the player's old connection lingers in another slot.
        const bool is_same_player =
            other.cid == player.cid || (!player.guid.empty() && other.guid == player.guid);
        return !is_same_player && normalized_name(other.name) == wanted;
    });
}

}  // namespace

NameCheckerPlugin::NameCheckerPlugin()
    : PluginWith("Name checker",
                 {.name = "namechecker",
                  .description = "Monitors and enforces player name policies (duplicates, "
                                 "forbidden names, name change limits)",
                  .games = {"iourt43"},
                  .after_plugins = {"admin"}}) {
    on({"EVT_CLIENT_AUTH"}, &NameCheckerPlugin::check_joined);
    on({"EVT_CLIENT_NAME_CHANGE"}, &NameCheckerPlugin::check_new_name);
    settings_loaded();
}

void NameCheckerPlugin::settings_loaded() {
    forbidden_.clear();
    for (const std::string& entry : settings().forbidden_patterns) {
        try {
            forbidden_.emplace_back("(?i)" + entry);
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
                                      std::string_view name) const {
    const auto violation = find_violation(bot, player, name);
    if (!violation) return false;
    log::warn("NameChecker kicking player", {{"player", name}, {"reason", *violation}});
    kick(bot, player, *violation);
    return true;
}

std::optional<std::string_view> NameCheckerPlugin::find_violation(const BotContext& bot,
                                                                  const Client& player,
                                                                  std::string_view name) const {
    if (first_match(forbidden_, strip_color_codes(name))) return "Forbidden player name";
    if (settings().check_duplicates && has_duplicate(bot, player, name)) {
        return "Duplicate player name";
    }
    return std::nullopt;
}

bool NameCheckerPlugin::changes_too_often(const Client& player, std::int64_t now) {
    std::deque<std::int64_t>& times = change_times_[visit_of(player)];
    while (!times.empty() && now - times.front() >= settings().name_change_window) {
        times.pop_front();
    }
    times.push_back(now);
    return times.size() > settings().max_name_changes;
}

void NameCheckerPlugin::kick(const BotContext& bot, const Client& player,
                             std::string_view reason) const {
    tell_and_kick(bot, *slot_number(*player.cid), "^1" + std::string(reason), reason);
    record_penalty(bot, PenaltyType::Kick, player.id, reason, info().name);
}

}  // namespace qv
