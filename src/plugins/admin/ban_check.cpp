#include "plugins/admin/ban_check.h"

#include <fmt/format.h>

#include <algorithm>
#include <exception>

#include "base/log.h"
#include "plugins/commands/durations.h"
#include "plugins/support/players.h"

namespace qv {
namespace {

// A permanent ban sorts last.
bool ends_before(const Penalty& a, const Penalty& b) {
    if (!a.time_expire || !b.time_expire) return a.time_expire.has_value();
    return *a.time_expire < *b.time_expire;
}

// A store error must not prevent the kick.
std::string longest_ban_text(Storage& storage, const Client& player) {
    try {
        const std::vector<Penalty> bans = active_bans(storage, player.id);
        if (!bans.empty()) return ban_text(*std::ranges::max_element(bans, ends_before));
    } catch (const std::exception& error) {
        log::warn("Failed to read the ban reason", {{"id", player.id}, {"error", error.what()}});
    }
    return "no reason given";
}

}  // namespace

std::vector<Penalty> active_bans(Storage& storage, std::int64_t client_id) {
    std::vector<Penalty> bans = storage.get_penalties(client_id, std::nullopt);
    const Time current = now();
    std::erase_if(bans, [&](const Penalty& penalty) {
        const bool is_ban = penalty.penalty_type == PenaltyType::Ban ||
                            penalty.penalty_type == PenaltyType::TempBan;
        return !is_ban || penalty.inactive ||
               (penalty.time_expire && *penalty.time_expire <= current);
    });
    return bans;
}

std::string ban_text(const Penalty& ban) {
    const std::string reason = ban.reason.empty() ? "no reason given" : ban.reason;
    if (!ban.time_expire) return fmt::format("{} (permanent)", reason);
    return fmt::format("{} (until {})", reason, minute_text(*ban.time_expire));
}

void kick_banned_player(const BotContext& bot, const Client& player) {
    if (!bot.clients.slots()->still_holds(player)) return;
    const std::string why = longest_ban_text(bot.storage, player);
    log::info("Removing banned player", {{"player", player.name}, {"id", player.id}, {"ban", why}});
    bot.message(player, "^1You are banned from this server: ^7" + why);
    bot.kick(player, "Banned: " + why);
}

void check_ban_on_join(const Event& event, const BotContext& bot) {
    const std::optional<Client> player = identified_player(event, bot);
    if (player && player->banned) kick_banned_player(bot, *player);
}

}  // namespace qv
