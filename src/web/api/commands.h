#pragma once

#include "web/call.h"

namespace qv::web {

// The chat commands that players and administrators type in the game.
Response list_commands(const Call& call);

}  // namespace qv::web
