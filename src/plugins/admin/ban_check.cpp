#include "plugins/admin/ban_check.h"

#include <fmt/format.h>

#include <algorithm>
#include <exception>

#include "base/log.h"
#include "plugins/commands/durations.h"
#include "plugins/support/players.h"

namespace qv {
namespace {

// A ban without end outlasts every other.
bool ends_before(const Penalty& a, const Penalty& b) {
    if (!a.time_expire || !b.time_expire) return a.time_expire.has_value();
    return *a.time_expire < *b.time_expire;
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
    if (!ban.time_expire) return fmt::format("{} (for good)", reason);
    return fmt::format("{} (until {})", reason, minute_text(*ban.time_expire));
}

void turn_away_banned(const Event& event, const BotContext& bot) {
    const std::optional<Client> player = introduced_by(event, bot);
    if (!player || !is_banned(bot, *player)) return;
    const std::vector<Penalty> bans = active_bans(bot.storage, player->id);
    const auto longest = std::ranges::max_element(bans, ends_before);
    const std::string why = longest == bans.end() ? "no reason given" : ban_text(*longest);
    log::info("Banned player turned away",
              {{"player", player->name}, {"id", player->id}, {"ban", why}});
    try {
        bot.message(*player->cid, "^1You are banned from this server: ^7" + why);
    } catch (const std::exception& error) {  // he goes even when he cannot be told
        log::warn("Banned player not told", {{"player", player->name}, {"error", error.what()}});
    }
    bot.kick(*player->cid, "Banned: " + why);
}

}  // namespace qv
