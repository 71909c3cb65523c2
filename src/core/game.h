#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>

#include "base/guarded.h"
#include "base/time.h"

namespace qv {

// The current state of the game.
struct Game {
    explicit Game(std::string name) : game_name(std::move(name)) {}

    // Records that the map and its first round start now.
    void start_map(std::string map);

    std::string game_name;
    std::optional<std::string> game_type;
    // What anybody but the bot has set last, and what has been set last at all.
    std::string usual_game_type;
    std::string last_game_type;
    std::optional<std::string> map_name;
    std::optional<std::string> hostname;
    std::optional<std::uint32_t> max_clients;
    std::map<std::string, std::string> server_info;
    Time map_start_time = now();
    Time round_start_time = map_start_time;
    std::uint32_t round_number = 0;
    // Whether the bot reads the game log. Without it there are no events from the game.
    bool follows_log = false;
    // The poller completes the player table, which may lack players since the last synchronization.
    bool lacks_players = false;
};

using GameState = Guarded<Game>;

}  // namespace qv
