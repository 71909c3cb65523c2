#include "plugins/poweradminurt/team_balance.h"

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <optional>

#include "model/level.h"

namespace qv {
namespace {

struct Sides {
    std::vector<Client> larger;
    std::vector<Client> smaller;
    Team larger_team = Team::Red;
    Team smaller_team = Team::Blue;

    std::size_t surplus() const { return (larger.size() - smaller.size()) / 2; }
};

// Each side with its latest arrivals first.
Sides sides_of(const std::vector<Client>& players) {
    Sides sides;
    for (const Client& player : players) {
        if (player.team == Team::Red) sides.larger.push_back(player);
        if (player.team == Team::Blue) sides.smaller.push_back(player);
    }
    if (sides.larger.size() < sides.smaller.size()) {
        std::swap(sides.larger, sides.smaller);
        std::swap(sides.larger_team, sides.smaller_team);
    }
    const auto latest_first = [](const Client& player) { return ~player.serial; };
    std::ranges::sort(sides.larger, {}, latest_first);
    std::ranges::sort(sides.smaller, {}, latest_first);
    return sides;
}

bool may_move(const Client& player) {
    return player.level() < level::moderator;
}

std::int64_t score_of(const std::vector<Client>& side) {
    std::int64_t sum = 0;
    for (const Client& player : side) sum += player.score;
    return sum;
}

// Moves whoever leaves the smallest distance between the scores; the latest arrival of several.
std::optional<TeamMove> best_move(Sides& sides) {
    const std::int64_t distance = score_of(sides.larger) - score_of(sides.smaller);
    const auto left = [&](const Client& player) {
        return may_move(player) ? std::abs(distance - 2 * std::int64_t{player.score}) : INT64_MAX;
    };
    const auto best = std::ranges::min_element(sides.larger, {}, left);
    if (best == sides.larger.end() || !may_move(*best)) return std::nullopt;
    TeamMove move{*best, sides.smaller_team};
    sides.smaller.push_back(*best);
    sides.larger.erase(best);
    return move;
}

std::vector<TeamMove> best_exchange(const Sides& sides) {
    const std::int64_t distance = score_of(sides.larger) - score_of(sides.smaller);
    std::int64_t best = std::abs(distance) / 2;
    std::vector<TeamMove> exchange;
    for (const Client& one : sides.larger) {
        for (const Client& other : sides.smaller) {
            if (!may_move(one) || !may_move(other)) continue;
            const std::int64_t left =
                std::abs(distance - 2 * (std::int64_t{one.score} - other.score));
            if (left > best || (left == best && !exchange.empty())) continue;
            best = left;
            exchange = {{one, sides.smaller_team}, {other, sides.larger_team}};
        }
    }
    return distance == 0 ? std::vector<TeamMove>() : exchange;
}

}  // namespace

std::vector<TeamMove> even_out_sizes(const std::vector<Client>& players) {
    const Sides sides = sides_of(players);
    std::vector<TeamMove> moves;
    for (const Client& player : sides.larger) {
        if (moves.size() == sides.surplus()) break;
        if (may_move(player)) moves.push_back({player, sides.smaller_team});
    }
    return moves;
}

std::vector<TeamMove> even_out_scores(const std::vector<Client>& players) {
    Sides sides = sides_of(players);
    if (sides.surplus() == 0) return best_exchange(sides);
    std::vector<TeamMove> moves;
    for (std::size_t left = sides.surplus(); left > 0; --left) {
        std::optional<TeamMove> move = best_move(sides);
        if (!move) break;
        moves.push_back(*std::move(move));
    }
    return moves;
}

}  // namespace qv
