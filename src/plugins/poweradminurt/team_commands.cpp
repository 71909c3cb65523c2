#include <fmt/format.h>

#include "base/text.h"
#include "plugins/commands/call.h"
#include "plugins/poweradminurt/match_commands.h"
#include "plugins/poweradminurt/team_balance.h"

namespace qv::commands {
namespace {

// The team as "forceteam" names it; empty for Team::Unknown.
std::string_view team_argument(Team team) {
    switch (team) {
        case Team::Red:
            return "red";
        case Team::Blue:
            return "blue";
        case Team::Spectator:
            return "spectator";
        case Team::Free:
            return "free";
        case Team::Unknown:
            break;
    }
    return {};
}

void force_team(const BotContext& bot, const Client& player, std::string_view side) {
    bot.execute_on(player, fmt::format("forceteam {} {}", *player.cid, side));
}

std::string apply_moves(const BotContext& bot, const std::vector<TeamMove>& moves) {
    if (moves.empty()) return "^7The teams are balanced, or only admins could move";
    std::vector<std::string> names;
    for (const TeamMove& move : moves) {
        force_team(bot, move.player, team_argument(move.to));
        names.push_back(
            fmt::format("^3{} ^7to {}", move.player.display_name(), team_argument(move.to)));
    }
    return "^7Moved " + join(names, ", ");
}

}  // namespace

std::string balance(Call& call) {
    return apply_moves(call.bot, even_out_scores(call.bot.clients.get_all()));
}

std::string teams(Call& call) {
    return apply_moves(call.bot, even_out_sizes(call.bot.clients.get_all()));
}

std::string swap(Call& call) {
    const Client one = call.one_target();
    const Client other = call.one_target();
    if (one.team == other.team || team_argument(one.team).empty() ||
        team_argument(other.team).empty()) {
        throw RequestError("^7The players must be on different teams");
    }
    force_team(call.bot, one, team_argument(other.team));
    force_team(call.bot, other, team_argument(one.team));
    return fmt::format("^7Swapped ^3{} ^7and ^3{}", one.display_name(), other.display_name());
}

std::string force(Call& call) {
    const Client player = call.one_target();
    const std::string typed = lower(call.word());
    const Team team = typed == "spec" ? Team::Spectator : team_from_game(typed);
    if (team_argument(team).empty()) call.throw_usage();
    force_team(call.bot, player, team_argument(team));
    return fmt::format("^7Moved ^3{} ^7to {}", player.display_name(), team_argument(team));
}

std::string shuffleteams(Call& call) {
    call.bot.execute("shuffleteams");
    return "^7Teams shuffled";
}

}  // namespace qv::commands
