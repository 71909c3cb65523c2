#pragma once

#include <string>
#include <string_view>

namespace qv {

// A bcrypt hash with a fresh salt, "$2b$12$…". Each step of `cost` doubles the work of making and
// of checking it. Throws Error for a password with a NUL character in it.
std::string hash_password(std::string_view password, int cost = 12);

// False as well when the hash is none.
bool password_matches(std::string_view password, const std::string& hash);

}  // namespace qv
