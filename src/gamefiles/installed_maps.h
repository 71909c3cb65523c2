#pragma once

#include <string>
#include <vector>

#include "rcon/rcon_client.h"

namespace qv::gamefiles {

// Asks the game server for its maps ("fdir *.bsp") and returns their names in reply order. Throws
// Error "RCON fdir failed: {}" when the exchange fails or there is no reply.
std::vector<std::string> list_installed_maps(const RconClient& rcon);

}  // namespace qv::gamefiles
