#pragma once

#include <string>
#include <string_view>

namespace qv {

// A bcrypt hash with a fresh salt, "$2b$12$…". Each increment of `cost` doubles the work of hashing
// and checking. Throws Error if the password contains a NUL character.
std::string hash_password(std::string_view password, int cost = 12);

// Also false if the hash is malformed.
bool password_matches(std::string_view password, const std::string& hash);

}  // namespace qv
