#include "plugins/commands/call.h"

#include <algorithm>
#include <chrono>
#include <utility>

#include "base/text.h"
#include "core/chat_lines.h"
#include "plugins/commands/player_search.h"

namespace qv {
namespace {

// While an admin types a slot number, another one may kick the player whom both mean.
void check_same_occupant(const BotContext& bot, std::string_view slot, const Client& target) {
    if (const auto left = bot.clients.predecessor_within(slot, std::chrono::seconds(10))) {
        throw RequestError(
            "^3{} ^7has just left slot {}, which ^3{} ^7has now: use the name or wait", *left, slot,
            target.display_name());
    }
}

}  // namespace

Call::Call(const Command& command, std::string_view arguments, const BotContext& context,
           CommandState& command_state, const Client& issuer, const Client& runs_as,
           Channel channel)
    : bot(context),
      state(command_state),
      player(runs_as),
      command_(command),
      arguments_(trim(arguments)),
      issuer_(issuer),
      channel_(channel) {}

std::string Call::run() {
    if (player.level() < command_.level && !command_.checks_own_permission) {
        throw RequestError(no_permission);
    }
    return command_.run(*this);
}

std::string Call::run_as(const Client& other, std::string_view line) const {
    if (line.starts_with('!')) line.remove_prefix(1);
    const std::string_view typed = line.substr(0, line.find(' '));
    const Command* command = find_command(lower(typed));
    if (!command || !command->run)
        throw RequestError("^7Cannot run ^3{} ^7as another player", typed);
    Call call(*command, line.substr(typed.size()), bot, state, issuer_, other, channel_);
    return call.run();
}

void Call::answer_privately(std::string_view text) const {
    for (const std::string& line : chat_lines(text)) bot.message(issuer_, line);
}

void Call::answer(std::string_view text) const {
    for (const std::string& line : chat_lines(text)) {
        switch (channel_) {
            case Channel::Private:
                bot.message(issuer_, line);
                break;
            case Channel::Public:
                bot.say(line);
                break;
            case Channel::BigText:
                bot.bigtext(without_quotes(line));
                break;
        }
    }
}

std::string_view Call::peek_word() const {
    const auto all = words(arguments_);
    return all.empty() ? std::string_view() : all.front();
}

std::string_view Call::word() {
    const std::string_view next = peek_word();
    if (next.empty()) throw_usage();
    arguments_ = trim(arguments_.substr(next.size()));
    return next;
}

std::string_view Call::rest() {
    if (arguments_.empty()) throw_usage();
    return std::exchange(arguments_, {});
}

std::string Call::rest_or(std::string_view otherwise) {
    return std::string(has_more() ? rest() : otherwise);
}

void Call::throw_usage() const {
    throw RequestError("Usage: {}", command_.usage);
}

Client Call::one_player() {
    const std::string_view query = word();
    std::vector<Client> matches = find_connected(bot, query);
    if (matches.empty() && has_just_left(bot, query)) {
        throw RequestError("^3{} ^7has already left", query);
    }
    return only_match(std::move(matches), query);
}

Client Call::one_target() {
    const std::string_view query = peek_word();
    Client target = one_player();
    check_same_occupant(bot, query, target);
    check_may_act_on(target);
    return target;
}

Client Call::one_other_target() {
    Client target = one_target();
    if (target.serial == issuer_.serial) {
        throw RequestError("^7You cannot use this command on yourself");
    }
    return target;
}

Client Call::one_known_player() {
    const std::string_view query = word();
    Client known = only_match(find_known(bot, query), query);
    if (known.cid) return known;
    // The player may be connected under another name, with rights that are not stored.
    return bot.clients.get_by_id(known.id).value_or(std::move(known));
}

Client Call::one_known_target() {
    const std::string_view query = peek_word();
    Client target = one_known_player();
    check_same_occupant(bot, query, target);
    check_may_act_on(target);
    return target;
}

void Call::check_may_act_on(const Client& target) const {
    // A record from the store has no fleet rights.
    if (std::max(target.level(), bot.clients.fleet_level(target.guid)) > player.level()) {
        throw RequestError("^3{} ^7has a higher level than you", target.display_name());
    }
}

std::optional<std::int64_t> Call::admin_id() const {
    if (issuer_.id <= 0) return std::nullopt;
    return issuer_.id;
}

void Call::store(PenaltyType type, const Client& target, std::string_view reason,
                 std::optional<std::uint32_t> seconds) const {
    if (target.id <= 0) return;
    Penalty penalty;
    penalty.penalty_type = type;
    penalty.client_id = target.id;
    penalty.admin_id = admin_id();
    penalty.reason = reason;
    if (seconds) {
        penalty.duration = *seconds;
        penalty.time_expire = penalty.time_add + std::chrono::seconds(*seconds);
    }
    bot.storage.save_penalty(penalty);
}

}  // namespace qv
