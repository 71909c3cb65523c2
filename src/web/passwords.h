#pragma once

#include <string>
#include <string_view>

#include "web/call.h"

namespace qv::web {

// The hash to store for a web account. Throws Failure 400 with `if_too_short` for a password of
// fewer than 6 characters, and also 400 for one with a NUL.
std::string hash_new_password(
    const Call& call, std::string_view password,
    std::string_view if_too_short = "Password must be at least 6 characters");

}  // namespace qv::web
