#include "core/bot_context.h"

#include <fmt/format.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <utility>

#include "base/log.h"
#include "base/text.h"

namespace qv {
namespace {

// Stored times end in the year 2261, so longer bans are capped.
constexpr std::uint32_t max_temp_ban_minutes = 100u * 365 * 24 * 60;

std::atomic<std::uint64_t> last_batch = 0;

std::string cid_of(const Client& player) {
    return player.cid.value_or("");
}

SendOptions options_at_least(const BotContext& bot, Priority priority) {
    SendOptions options = bot.send_options;
    options.priority = std::max(options.priority, priority);
    return options;
}

// The options of a command that must only reach this player.
SendOptions options_for(const BotContext& bot, const Client& player, Priority priority) {
    SendOptions options = options_at_least(bot, priority);
    if (player.serial != 0) {
        options.precondition = [slots = bot.clients.slots(), player] {
            return slots->still_holds(player);
        };
    }
    return options;
}

bool has_left(const BotContext& bot, const Client& player) {
    if (!player.cid) return true;
    return player.serial != 0 && !bot.clients.slots()->still_holds(player);
}

Delivery send_to_slot(const BotContext& bot, const Client& player, std::string_view command,
                      Priority priority) {
    if (has_left(bot, player)) return Delivery::cancelled;
    return bot.rcon.execute(one_line(command), options_for(bot, player, priority));
}

// Presence::present unless the player is known to have left, or must be confirmed and is not.
Presence check_presence(const BotContext& bot, const Client& player) {
    if (has_left(bot, player)) return Presence::left;
    if (!bot.confirms_players) return Presence::present;
    const auto ask = [&] {
        return bot.parser.confirm_player(player, options_at_least(bot, Priority::penalty));
    };
    // A lost datagram can hide the player once.
    const Presence first = ask();
    return first == Presence::present ? first : ask();
}

// The steps that kicks and bans share. `send` issues the commands with the given options.
Delivery send_kick(const BotContext& bot, const Client& player, EventKey key,
                   std::string_view reason, const std::function<Delivery(SendOptions)>& send) {
    const Presence presence = check_presence(bot, player);
    if (presence != Presence::present) {
        const Delivery outcome =
            presence == Presence::left ? Delivery::cancelled : Delivery::unanswered;
        log::info("Player not kicked", {{"cid", cid_of(player)},
                                        {"player", player.name},
                                        {"reason", reason},
                                        {"problem", *kick_problem(outcome)}});
        return outcome;
    }
    const std::optional<std::int64_t> slot = slot_number(cid_of(player));
    if (slot &&
        !bot.publish(bot.event_registry.make(key.text(), Text{std::string(reason)}, slot))) {
        log::warn("Event queue full, event dropped", {{"event", key.text()}, {"cid", *slot}});
    }
    bot.rcon.discard_messages(player.serial, bot.send_options.batch);

    SendOptions options = options_for(bot, player, Priority::penalty);
    options.on_done = [slots = bot.clients.slots(), player](Delivery delivery) {
        if (delivery == Delivery::answered) slots->kicked(player);
    };
    return send(std::move(options));
}

Penalty ban_penalty(PenaltyType type, const Client& player, std::string_view reason,
                    std::optional<std::int64_t> admin_id, std::string_view keyword) {
    Penalty penalty;
    penalty.penalty_type = type;
    penalty.client_id = player.id;
    penalty.admin_id = admin_id;
    penalty.reason = reason;
    penalty.keyword = keyword;
    return penalty;
}

// The game server keeps no bans. Only the stored penalty keeps the player out, so it must exist
// before the player can reconnect.
bool store_ban(const BotContext& bot, const Client& player, const Penalty& penalty) {
    bool is_stored = false;
    try {
        if (player.id <= 0) throw Error("the player has no database id");
        bot.storage.save_penalty(penalty);
        is_stored = true;
    } catch (const Error& error) {
        log::error("Ban not stored, the player is only kicked",
                   {{"player", player.name}, {"error", error.what()}});
    }
    const auto mark = [](Client& live) { live.banned = true; };
    bot.clients.update_same(cid_of(player), player.serial, mark);
    // The player may hold a second slot, from which the poller removes them.
    if (is_stored) bot.clients.update_by_id(player.id, mark);
    return is_stored;
}

// A stored ban is in force whatever becomes of the kick, so an RCON error must not hide it from the
// caller. The poller repeats the kick.
BanResult kick_after_ban(const BotContext& bot, const Client& player, bool is_stored, EventKey key,
                         std::string_view reason,
                         const std::function<Delivery(SendOptions)>& send) {
    try {
        return {is_stored,
                send_kick(bot, player, is_stored ? key : "EVT_CLIENT_KICK", reason, send)};
    } catch (const Error& error) {
        if (!is_stored) throw;
        log::warn("Ban stored, but the kick failed",
                  {{"player", player.name}, {"error", error.what()}});
        return {true, Delivery::unanswered};
    }
}

}  // namespace

std::optional<std::string_view> kick_problem(Delivery delivery) {
    if (delivery == Delivery::answered) return std::nullopt;
    if (delivery == Delivery::cancelled) return player_left;
    return "no reply from the game server";
}

BotContext BotContext::queued(Priority priority) const {
    BotContext copy = *this;
    copy.send_options = {.priority = priority, .wait = false, .batch = ++last_batch};
    return copy;
}

BotContext BotContext::waiting() const {
    BotContext copy = *this;
    copy.send_options.wait = true;
    return copy;
}

BotContext BotContext::confirming() const {
    BotContext copy = *this;
    copy.confirms_players = true;
    return copy;
}

Client BotContext::player_in_slot(std::string_view cid) const {
    Client player = clients.get_by_cid(cid).value_or(Client());
    player.cid = cid;
    return player;
}

std::optional<Client> BotContext::find_player(std::string_view cid,
                                              const std::optional<std::string>& guid) const {
    const std::optional<Client> occupant = clients.get_by_cid(cid);
    if (!guid) return occupant;
    if (guid->empty()) return occupant && occupant->guid.empty() ? occupant : std::nullopt;
    std::optional<Client> found;
    for (const Client& player : clients.get_all()) {
        if (player.guid != *guid || has_left(*this, player)) continue;
        if (!found || player.cid == cid) found = player;
    }
    return found ? found : storage.get_client_by_guid(*guid);
}

void BotContext::say(std::string_view text) const {
    parser.say(text, send_options);
}

void BotContext::message(const Client& player, std::string_view text) const {
    if (has_left(*this, player)) return;
    SendOptions options = options_for(*this, player, send_options.priority);
    options.recipient = player.serial;
    parser.message(cid_of(player), text, std::move(options));
}

void BotContext::message(std::string_view cid, std::string_view text) const {
    message(player_in_slot(cid), text);
}

void BotContext::bigtext(std::string_view text) const {
    rcon.execute(fmt::format("bigtext \"{}\"", one_line(text)), send_options);
}

Delivery BotContext::kick(const Client& player, std::string_view reason) const {
    return send_kick(*this, player, "EVT_CLIENT_KICK", reason, [&](SendOptions options) {
        return parser.kick(cid_of(player), reason, std::move(options));
    });
}

Delivery BotContext::kick(std::string_view cid, std::string_view reason) const {
    return kick(player_in_slot(cid), reason);
}

BanResult BotContext::ban(const Client& player, std::string_view reason,
                          std::optional<std::int64_t> admin_id, std::string_view keyword,
                          std::string_view stored_reason) const {
    const Penalty penalty =
        ban_penalty(PenaltyType::Ban, player, stored_reason.empty() ? reason : stored_reason,
                    admin_id, keyword);
    const bool stored = store_ban(*this, player, penalty);
    const auto send = [&](SendOptions options) {
        // The game's ban command removes nobody, so only the kick's outcome matters.
        SendOptions ban_options = options_for(*this, player, Priority::penalty);
        ban_options.wait = false;
        parser.ban(cid_of(player), reason, std::move(ban_options));
        return parser.kick(cid_of(player), reason, std::move(options));
    };
    return kick_after_ban(*this, player, stored, "EVT_CLIENT_BAN", reason, send);
}

BanResult BotContext::temp_ban(const Client& player, std::string_view reason, std::uint32_t minutes,
                               std::optional<std::int64_t> admin_id,
                               std::string_view keyword) const {
    Penalty penalty = ban_penalty(PenaltyType::TempBan, player, reason, admin_id, keyword);
    penalty.duration = minutes;
    penalty.time_expire =
        penalty.time_add + std::chrono::minutes(std::min(minutes, max_temp_ban_minutes));
    const bool stored = store_ban(*this, player, penalty);
    const auto send = [&](SendOptions options) {
        return parser.temp_ban(cid_of(player), reason, minutes, std::move(options));
    };
    return kick_after_ban(*this, player, stored, "EVT_CLIENT_BAN_TEMP", reason, send);
}

Delivery BotContext::mute(const Client& player, std::uint32_t seconds) const {
    return send_to_slot(*this, player, fmt::format("mute {} {}", cid_of(player), seconds),
                        Priority::mute);
}

Delivery BotContext::unmute(const Client& player) const {
    return send_to_slot(*this, player, "unmute " + cid_of(player), Priority::mute);
}

void BotContext::set_cvar(std::string_view name, std::string_view value) const {
    parser.set_cvar(name, value, options_at_least(*this, Priority::normal));
}

Delivery BotContext::execute(std::string_view command) const {
    return rcon.execute(command, options_at_least(*this, Priority::normal),
                        is_repeatable(command) ? Retry::once : Retry::never);
}

Delivery BotContext::execute_on(const Client& player, std::string_view command) const {
    return send_to_slot(*this, player, command, Priority::normal);
}

std::string BotContext::get_cvar(std::string_view name) const {
    return parser.get_cvar(name, options_at_least(*this, Priority::normal));
}

std::string BotContext::write(std::string_view command) const {
    return rcon.send(command, options_at_least(*this, Priority::normal)).text;
}

std::string BotContext::console(std::string_view command) const {
    try {
        return write(command);
    } catch (const RconPasswordError& error) {
        return error.reply();
    }
}

}  // namespace qv
