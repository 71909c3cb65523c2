#pragma once

#include <string>
#include <string_view>

#include "web/call.h"

namespace qv::web {

struct PasswordErrorTexts {
    std::string_view too_short = "Password must be at least 6 characters";
    std::string_view hash_failed = "Hash error";  // followed by the reason
};

// The hash to store for a web account. Throws Failure: 400 for a password of fewer than 6
// characters or with a NUL, 500 when hashing fails.
std::string hash_new_password(const Call& call, std::string_view password,
                              const PasswordErrorTexts& texts = {});

}  // namespace qv::web
