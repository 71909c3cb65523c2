#pragma once

#include <string>
#include <string_view>

#include "support/game_server.h"

namespace qv::test {

// The TOML text of a standalone bot for that game server, without updates. Further tables can be
// appended. With an empty `game_log` the bot follows no log.
std::string standalone_config(const GameServer& game, std::string_view database,
                              std::string_view game_log);

// The same with the game server's own log.
std::string standalone_config(const GameServer& game, std::string_view database);

}  // namespace qv::test
