#pragma once

#include <stop_token>

#include "support/game_server.h"

namespace qv::demo {

// Runs the actions read from standard input, one per line. End of input stops the process, as
// Ctrl+C does.
//
//     join 3 red Rico
//     say 3 hello
//     name 3 ^1Rico
//     team 3 blue
//     vote 3 map ut4_casa
//     kill 3 4
//     leave 3
//     map ut4_abbey
//     silence                 the server stops answering RCON
//     silence serverinfo      it stops answering that command
//     answer                  the server answers again
void play_by_hand(test::GameServer& server, const std::stop_token& stop);

}  // namespace qv::demo
