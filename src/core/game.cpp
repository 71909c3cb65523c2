#include "core/game.h"

#include <utility>

namespace qv {

void Game::start_map(std::string map) {
    map_name = std::move(map);
    map_start_time = now();
    round_start_time = map_start_time;
    round_number = 1;
}

}  // namespace qv
