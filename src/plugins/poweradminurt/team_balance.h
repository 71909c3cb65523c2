#pragma once

#include <vector>

#include "model/client.h"

namespace qv {

// A player and the team to move them to.
struct TeamMove {
    Client player;
    Team to;
};

// The fewest moves that bring the team sizes within one of each other, latest arrivals first.
// Admins are not moved.
std::vector<TeamMove> even_out_sizes(const std::vector<Client>& players);

// As even_out_sizes(), but picks the players who minimise the score difference. Teams of even size
// swap one pair if that at least halves the difference.
std::vector<TeamMove> even_out_scores(const std::vector<Client>& players);

}  // namespace qv
