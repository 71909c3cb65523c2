#pragma once

#include <stop_token>

#include "support/game_server.h"

namespace qv::demo {

// Plays what the standard input says, one action a line. The end of the input ends the process like
// Ctrl+C.
//
//     join 3 red Rico
//     say 3 hello
//     name 3 ^1Rico
//     team 3 blue
//     vote 3 map ut4_casa
//     kill 3 4
//     leave 3
//     map ut4_abbey
//     silence                 the server answers the bot no more
//     answer                  and again
void play_by_hand(test::GameServer& server, const std::stop_token& stop);

}  // namespace qv::demo
