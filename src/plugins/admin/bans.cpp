#include <fmt/format.h>

#include <algorithm>

#include "base/ascii.h"
#include "base/text.h"
#include "model/level.h"
#include "plugins/admin/admin_commands.h"
#include "plugins/admin/ban_check.h"
#include "plugins/commands/call.h"
#include "plugins/commands/durations.h"
#include "plugins/commands/player_search.h"

namespace qv::commands {
namespace {

constexpr std::uint32_t default_temp_ban_minutes = 60;
constexpr std::uint32_t default_listed_bans = 5;
constexpr std::uint32_t max_listed_bans = 10;

constexpr std::string_view default_kick_reason = "Kicked by an admin";
constexpr std::string_view default_spank_reason = "Behave yourself";
constexpr std::string_view default_ban_reason = "Banned by an admin";

Delivery kick_player(const Call& call, const BotContext& bot, const Client& player,
                     std::string_view reason) {
    const Delivery delivery = bot.kick(player, reason);
    if (delivery != Delivery::cancelled) call.store(PenaltyType::Kick, player, reason);
    return delivery;
}

void announce_spank(const Call& call, const Client& player, std::string_view reason) {
    call.bot.say(fmt::format("^3{} ^7was spanked: {}", player.display_name(), reason));
}

// `verb` is used only if the server confirmed the kick.
std::string kick_reply(Delivery delivery, std::string_view verb, const Client& player,
                       std::string_view reason) {
    const std::string& name = player.display_name();
    if (delivery == Delivery::cancelled) return fmt::format("^3{} ^7has already left", name);
    if (delivery == Delivery::unanswered) {
        return fmt::format("^1The game server did not answer: ^3{} ^7may still be connected", name);
    }
    return fmt::format("^7{} ^3{}^7: {}", verb, name, reason);
}

// `duration` is empty for a permanent ban.
std::string ban_reply(const BanResult& result, const Client& player, std::string_view duration,
                      std::string_view reason) {
    if (!result.stored) {
        return kick_reply(result.kick, "Only kicked", player, reason) +
               "\n^1The ban could not be stored";
    }
    std::string reply = fmt::format("^7Banned ^3{}{}{}^7: {}", player.display_name(),
                                    duration.empty() ? "" : " ^7for ^2", duration, reason);
    if (result.kick == Delivery::unanswered) {
        reply += "\n^1The game server did not answer: ^7the kick will be repeated";
    }
    return reply;
}

// Everyone below moderator, which also spares the caller.
std::vector<Client> non_admins(const BotContext& bot) {
    std::vector<Client> players = bot.clients.get_all();
    std::erase_if(players, [](const Client& player) { return player.level() >= level::moderator; });
    return players;
}

}  // namespace

std::string kick(Call& call) {
    const Client player = call.one_other_target();
    const std::string reason = call.rest_or(default_kick_reason);
    const Delivery delivery = kick_player(call, call.bot.waiting(), player, reason);
    return kick_reply(delivery, "Kicked", player, reason);
}

std::string spank(Call& call) {
    const Client player = call.one_other_target();
    const std::string reason = call.rest_or(default_spank_reason);
    announce_spank(call, player, reason);
    const Delivery delivery = kick_player(call, call.bot.waiting(), player, reason);
    return kick_reply(delivery, "Spanked", player, reason);
}

std::string ban(Call& call) {
    const Client player = call.one_other_target();
    const std::string reason = call.rest_or(default_ban_reason);
    return ban_reply(call.bot.waiting().ban(player, reason, call.admin_id()), player, "", reason);
}

std::string kickall(Call& call) {
    const std::string reason = call.rest_or(default_kick_reason);
    const std::vector<Client> players = non_admins(call.bot);
    for (const Client& player : players) kick_player(call, call.bot, player, reason);
    return fmt::format("^7Kicked ^2{} ^7player(s)", players.size());
}

std::string spankall(Call& call) {
    const std::string reason = call.rest_or(default_spank_reason);
    const std::vector<Client> players = non_admins(call.bot);
    for (const Client& player : players) {
        announce_spank(call, player, reason);
        kick_player(call, call.bot, player, reason);
    }
    return fmt::format("^7Spanked ^2{} ^7player(s)", players.size());
}

std::string banall(Call& call) {
    const std::string reason = call.rest_or(default_ban_reason);
    const std::vector<Client> players = non_admins(call.bot);
    std::size_t banned = 0;
    for (const Client& player : players) {
        if (call.bot.ban(player, reason, call.admin_id()).stored) ++banned;
    }
    const std::string reply = fmt::format("^7Banned ^2{} ^7player(s)", banned);
    if (banned == players.size()) return reply;
    return fmt::format("{}; ^1{} only kicked^7, their bans could not be stored", reply,
                       players.size() - banned);
}

std::string tempban(Call& call) {
    const Client player = call.one_other_target();
    std::uint32_t minutes = default_temp_ban_minutes;
    const std::string_view next = call.peek_word();
    if (const auto parsed = read_minutes(next)) {
        minutes = *parsed;
        call.word();
    } else if (!next.empty() && is_ascii_digit(next.front())) {
        throw RequestError("^3{} ^7is not a duration: use 30m, 2h, 1d or 1w", next);
    }
    const std::string reason = call.rest_or(default_ban_reason);
    const BanResult result = call.bot.waiting().temp_ban(player, reason, minutes, call.admin_id());
    return ban_reply(result, player, duration_text(std::chrono::minutes(minutes)), reason);
}

std::string unban(Call& call) {
    const std::string_view query = call.rest();
    std::vector<Client> players = find_stored(call.bot, query);
    if (players.empty()) throw RequestError("^7No player found matching ^3{}", query);
    std::erase_if(players,
                  [&](const Client& player) { return !call.bot.storage.is_banned(player.id); });
    if (players.empty()) throw RequestError("^7Nobody matching ^3{} ^7is banned", query);
    const Client player = only_match(std::move(players), query);
    if (player.id == call.admin_id()) throw RequestError("^7You cannot lift your own ban");
    call.check_may_act_on(player);
    call.bot.storage.disable_all_penalties_of_type(player.id, PenaltyType::Ban);
    call.bot.storage.disable_all_penalties_of_type(player.id, PenaltyType::TempBan);
    call.bot.parser.unban(player.name, call.bot.send_options);
    return fmt::format("^7Unbanned ^3{}", player.display_name());
}

std::string lastbans(Call& call) {
    std::uint32_t count = default_listed_bans;
    if (call.has_more()) {
        const auto parsed = parse_number<std::uint32_t>(call.word());
        if (!parsed || *parsed == 0) call.throw_usage();
        count = std::min(*parsed, max_listed_bans);
    }
    std::vector<std::string> lines;
    for (const Penalty& ban : call.bot.storage.get_last_bans(count)) {
        const std::optional<Client> player = call.bot.storage.get_client(ban.client_id);
        lines.push_back(fmt::format("^2@{} ^3{}^7: {}", ban.client_id,
                                    player ? player->name : "unknown",
                                    ban.inactive ? ban.reason + " (lifted)" : ban_text(ban)));
    }
    return lines.empty() ? "^7Nobody has been banned" : join(lines, "\n");
}

std::string baninfo(Call& call) {
    const Client player = call.one_known_player();
    std::vector<std::string> lines;
    for (const Penalty& ban : active_bans(call.bot.storage, player.id)) {
        lines.push_back(fmt::format("^3{}^7: {}", player.display_name(), ban_text(ban)));
        if (lines.size() == default_listed_bans) break;
    }
    return lines.empty() ? fmt::format("^3{} ^7is not banned", player.display_name())
                         : join(lines, "\n");
}

}  // namespace qv::commands
