#pragma once

#include "web/call.h"

namespace qv::web {

// Who is on the game server now; nobody on a master.
Response list_players(const Call& call);

}  // namespace qv::web
