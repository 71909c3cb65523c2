#include "plugins/poweradminurt/team_balance.h"

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <optional>

#include "model/level.h"

namespace qv {
namespace {

struct Teams {
    std::vector<Client> larger;
    std::vector<Client> smaller;
    Team larger_team = Team::Red;
    Team smaller_team = Team::Blue;

    std::size_t surplus() const { return (larger.size() - smaller.size()) / 2; }
};

// Each team is sorted with the latest arrival first.
Teams split_teams(const std::vector<Client>& players) {
    Teams teams;
    for (const Client& player : players) {
        if (player.team == Team::Red) teams.larger.push_back(player);
        if (player.team == Team::Blue) teams.smaller.push_back(player);
    }
    if (teams.larger.size() < teams.smaller.size()) {
        std::swap(teams.larger, teams.smaller);
        std::swap(teams.larger_team, teams.smaller_team);
    }
    const auto latest_first = [](const Client& player) { return ~player.serial; };
    std::ranges::sort(teams.larger, {}, latest_first);
    std::ranges::sort(teams.smaller, {}, latest_first);
    return teams;
}

bool is_movable(const Client& player) {
    return player.level() < level::moderator;
}

std::int64_t score_of(const std::vector<Client>& side) {
    std::int64_t sum = 0;
    for (const Client& player : side) sum += player.score;
    return sum;
}

// Moves the player who minimises the score difference; on a tie, the latest arrival.
std::optional<TeamMove> best_move(Teams& teams) {
    const std::int64_t difference = score_of(teams.larger) - score_of(teams.smaller);
    const auto left = [&](const Client& player) {
        return is_movable(player) ? std::abs(difference - 2 * std::int64_t{player.score})
                                  : INT64_MAX;
    };
    const auto best = std::ranges::min_element(teams.larger, {}, left);
    if (best == teams.larger.end() || !is_movable(*best)) return std::nullopt;
    TeamMove move{*best, teams.smaller_team};
    teams.smaller.push_back(*best);
    teams.larger.erase(best);
    return move;
}

std::vector<TeamMove> best_swap(const Teams& teams) {
    const std::int64_t difference = score_of(teams.larger) - score_of(teams.smaller);
    std::int64_t best = std::abs(difference) / 2;
    std::vector<TeamMove> exchange;
    for (const Client& one : teams.larger) {
        for (const Client& other : teams.smaller) {
            if (!is_movable(one) || !is_movable(other)) continue;
            const std::int64_t left =
                std::abs(difference - 2 * (std::int64_t{one.score} - other.score));
            if (left > best || (left == best && !exchange.empty())) continue;
            best = left;
            exchange = {{one, teams.smaller_team}, {other, teams.larger_team}};
        }
    }
    return difference == 0 ? std::vector<TeamMove>() : exchange;
}

}  // namespace

std::vector<TeamMove> even_out_sizes(const std::vector<Client>& players) {
    const Teams teams = split_teams(players);
    std::vector<TeamMove> moves;
    for (const Client& player : teams.larger) {
        if (moves.size() == teams.surplus()) break;
        if (is_movable(player)) moves.push_back({player, teams.smaller_team});
    }
    return moves;
}

std::vector<TeamMove> even_out_scores(const std::vector<Client>& players) {
    Teams teams = split_teams(players);
    if (teams.surplus() == 0) return best_swap(teams);
    std::vector<TeamMove> moves;
    for (std::size_t left = teams.surplus(); left > 0; --left) {
        std::optional<TeamMove> move = best_move(teams);
        if (!move) break;
        moves.push_back(*std::move(move));
    }
    return moves;
}

}  // namespace qv
