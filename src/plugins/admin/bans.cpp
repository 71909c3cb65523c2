#include <fmt/format.h>

#include <algorithm>

#include "base/text.h"
#include "model/level.h"
#include "plugins/admin/admin_commands.h"
#include "plugins/admin/ban_check.h"
#include "plugins/commands/call.h"
#include "plugins/commands/durations.h"
#include "plugins/commands/player_search.h"

namespace qv::commands {
namespace {

constexpr std::uint32_t usual_temp_ban = 60;  // minutes
constexpr std::uint32_t usual_last_bans = 5;
constexpr std::uint32_t most_last_bans = 10;

void kick_player(Call& call, const Client& player, std::string_view reason) {
    call.bot.kick(*player.cid, reason);
    call.store(PenaltyType::Kick, player, reason);
}

void spank_player(Call& call, const Client& player, std::string_view reason) {
    call.bot.say(fmt::format("^3{} ^7was spanked: {}", player.display_name(), reason));
    kick_player(call, player, reason);
}

void ban_player(Call& call, const Client& player, std::string_view reason) {
    call.bot.ban(*player.cid, reason);
    call.store(PenaltyType::Ban, player, reason);
}

using Act = void (*)(Call&, const Client&, std::string_view reason);

std::string to_one(Call& call, std::string_view usual_reason, std::string_view done, Act act) {
    const Client player = call.one_other_target();
    const std::string reason = call.rest_or(usual_reason);
    act(call, player, reason);
    return fmt::format("^7{} ^3{}^7: {}", done, player.display_name(), reason);
}

// Spares admins, of whom the caller is one.
std::string to_everyone(Call& call, std::string_view usual_reason, std::string_view done, Act act) {
    const std::string reason = call.rest_or(usual_reason);
    int count = 0;
    for (const Client& player : call.bot.clients.get_all()) {
        if (player.level() >= level::moderator) continue;
        act(call, player, reason);
        ++count;
    }
    return fmt::format("^7{} ^2{} ^7player(s)", done, count);
}

}  // namespace

std::string kick(Call& call) {
    return to_one(call, "Kicked by an admin", "Kicked", kick_player);
}

std::string spank(Call& call) {
    return to_one(call, "Behave yourself", "Spanked", spank_player);
}

std::string ban(Call& call) {
    return to_one(call, "Banned by an admin", "Banned", ban_player);
}

std::string kickall(Call& call) {
    return to_everyone(call, "Kicked by an admin", "Kicked", kick_player);
}

std::string spankall(Call& call) {
    return to_everyone(call, "Behave yourself", "Spanked", spank_player);
}

std::string banall(Call& call) {
    return to_everyone(call, "Banned by an admin", "Banned", ban_player);
}

std::string tempban(Call& call) {
    const Client player = call.one_other_target();
    std::uint32_t minutes = usual_temp_ban;
    const std::string_view next = call.peek_word();
    if (const auto wanted = read_minutes(next)) {
        minutes = *wanted;
        call.word();
    } else if (!next.empty() && next.front() >= '0' && next.front() <= '9') {
        throw RequestError("^3{} ^7is no duration: write 30m, 2h, 1d or 1w", next);
    }
    const std::string reason = call.rest_or("Banned by an admin");
    if (player.id <= 0) {
        call.bot.kick(*player.cid, reason);
        return fmt::format("^7Kicked ^3{}^7, who has no record to ban yet", player.display_name());
    }
    call.bot.temp_ban(*player.cid, reason, minutes, call.admin_id());
    return fmt::format("^7Banned ^3{} ^7for ^2{}^7: {}", player.display_name(),
                       duration_text(std::chrono::minutes(minutes)), reason);
}

std::string unban(Call& call) {
    const std::string_view wanted = call.rest();
    std::vector<Client> players = find_stored(call.bot, wanted);
    if (players.empty()) throw RequestError("^7No player found matching ^3{}", wanted);
    std::erase_if(players,
                  [&](const Client& player) { return !call.bot.storage.is_banned(player.id); });
    if (players.empty()) throw RequestError("^7Nobody matching ^3{} ^7is banned", wanted);
    const Client player = only_match(std::move(players), wanted);
    call.check_may_act_on(player);
    call.bot.storage.disable_all_penalties_of_type(player.id, PenaltyType::Ban);
    call.bot.storage.disable_all_penalties_of_type(player.id, PenaltyType::TempBan);
    call.bot.parser.unban(player.name);
    return fmt::format("^7Unbanned ^3{}", player.display_name());
}

std::string lastbans(Call& call) {
    std::uint32_t count = usual_last_bans;
    if (call.has_more()) {
        const auto wanted = parse_number<std::uint32_t>(call.word());
        if (!wanted || *wanted == 0) call.refuse_usage();
        count = std::min(*wanted, most_last_bans);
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
        if (lines.size() == usual_last_bans) break;
    }
    return lines.empty() ? fmt::format("^3{} ^7is not banned", player.display_name())
                         : join(lines, "\n");
}

}  // namespace qv::commands
