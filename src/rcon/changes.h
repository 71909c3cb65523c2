#pragma once

#include <string_view>

#include "base/error.h"
#include "rcon/rcon_client.h"

// Changes that the game server may refuse. Each waits for the reply, and throws RefusedError or as
// RconClient::send() does. Silence is not an error. The caller validates the arguments.
namespace qv::rcon {

// The message contains the server's own words.
class RefusedError : public Error {
public:
    explicit RefusedError(std::string_view reply);
};

// Refused when the name matches no installed map, or several.
void change_map(const RconClient& client, std::string_view map);

// Refused for a protected variable. A value that takes effect at the next map load is accepted.
void set_variable(const RconClient& client, std::string_view name, std::string_view value);

}  // namespace qv::rcon
