#pragma once

#include <vector>

#include "model/client.h"

namespace qv {

// A player who is to change sides, and where he goes.
struct TeamMove {
    Client player;
    Team to;
};

// The fewest moves after which the sides differ by one player at most: who joined last goes first.
// Admins stay where they are.
std::vector<TeamMove> even_out_sizes(const std::vector<Client>& players);

// As even_out_sizes(), but those go who bring the scores of the sides closest together. Sides of
// even size exchange one player each when that at least halves the distance between their scores.
std::vector<TeamMove> even_out_scores(const std::vector<Client>& players);

}  // namespace qv
