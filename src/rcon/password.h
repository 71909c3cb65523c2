#pragma once

#include <algorithm>
#include <string_view>

namespace qv::rcon {

// False for a password that the game server can never receive: it splits a request at blanks and
// control characters, and turns "%" and non-ASCII bytes into dots. True for an empty password.
inline bool is_usable_password(std::string_view password) {
    return std::ranges::none_of(password,
                                [](unsigned char c) { return c <= ' ' || c == '%' || c > 127; });
}

}  // namespace qv::rcon
