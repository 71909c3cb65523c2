#pragma once

#include <string>
#include <string_view>

#include "web/call.h"

// The game server of this process: its state, its console, its chat and its variables.
namespace qv::web {

Response server_status(const Call& call);
Response rcon_command(const Call& call);
Response server_say(const Call& call);
Response get_cvar(const Call& call);
Response set_cvar(const Call& call);

// The value in the game server's answer to a variable's name; the whole answer when it has another
// form.
std::string parse_cvar_response(std::string_view reply);

}  // namespace qv::web
