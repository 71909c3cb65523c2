#include "core/bot_context.h"

#include <fmt/format.h>

#include <algorithm>
#include <chrono>
#include <exception>

#include "base/log.h"
#include "base/text.h"

namespace qv {

namespace {

// Stored times end in the year 2261; a longer ban than this is one for life.
constexpr std::uint32_t longest_temp_ban = 100u * 365 * 24 * 60;

void announce(const BotContext& bot, std::string_view key, std::string_view cid,
              std::string_view reason) {
    const std::optional<std::int64_t> slot = slot_number(cid);
    if (!slot) return;  // the action itself refuses it
    if (!bot.publish(bot.event_registry.make(key, Text{std::string(reason)}, slot))) {
        log::warn("Event queue full, event dropped", {{"event", key}, {"cid", cid}});
    }
}

Penalty temp_ban_penalty(std::int64_t client_id, std::string_view reason, std::uint32_t minutes,
                         std::optional<std::int64_t> admin_id, std::string_view keyword) {
    Penalty penalty;
    penalty.penalty_type = PenaltyType::TempBan;
    penalty.client_id = client_id;
    penalty.admin_id = admin_id;
    penalty.duration = minutes;
    penalty.reason = reason;
    penalty.keyword = keyword;
    penalty.time_expire =
        penalty.time_add + std::chrono::minutes(std::min(minutes, longest_temp_ban));
    return penalty;
}

}  // namespace

void BotContext::say(std::string_view text) const {
    parser.say(text);
}

void BotContext::message(std::string_view cid, std::string_view text) const {
    parser.message(cid, text);
}

void BotContext::bigtext(std::string_view text) const {
    rcon.send(fmt::format("bigtext \"{}\"", one_line(text)));
}

void BotContext::kick(std::string_view cid, std::string_view reason) const {
    announce(*this, "EVT_CLIENT_KICK", cid, reason);
    parser.kick(cid, reason);
}

void BotContext::ban(std::string_view cid, std::string_view reason) const {
    announce(*this, "EVT_CLIENT_BAN", cid, reason);
    parser.ban(cid, reason);
}

void BotContext::temp_ban(std::string_view cid, std::string_view reason, std::uint32_t minutes,
                          std::optional<std::int64_t> admin_id, std::string_view keyword) const {
    // The game server forgets him at once: only the stored penalty keeps him out, so it has to be
    // there before he can come back. When it cannot be stored he is removed all the same, and the
    // caller learns of it afterwards.
    std::exception_ptr not_stored;
    const std::optional<Client> player = clients.get_by_cid(cid);
    if (player && player->id > 0) {
        try {
            storage.save_penalty(temp_ban_penalty(player->id, reason, minutes, admin_id, keyword));
        } catch (const StorageError&) {
            not_stored = std::current_exception();
        }
    }
    announce(*this, "EVT_CLIENT_BAN_TEMP", cid, reason);
    parser.temp_ban(cid, reason, minutes);
    if (not_stored) std::rethrow_exception(not_stored);
}

std::string BotContext::get_cvar(std::string_view name) const {
    return parser.get_cvar(name);
}

void BotContext::set_cvar(std::string_view name, std::string_view value) const {
    parser.set_cvar(name, value);
}

std::string BotContext::write(std::string_view command) const {
    return rcon.send(command).text;
}

}  // namespace qv
