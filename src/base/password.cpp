#include "base/password.h"

#include <crypt.h>

#include <memory>

#include "base/error.h"
#include "base/random.h"

namespace qv {
namespace {

// Returns an empty string on failure.
std::string crypt_hash(std::string password, const std::string& setting) {
    // bcrypt reads only 72 bytes, but libxcrypt refuses a password of 512 or more.
    if (setting.starts_with("$2")) password = password.substr(0, 72);
    const auto work = std::make_unique<crypt_data>();
    const char* hash = crypt_r(password.c_str(), setting.c_str(), work.get());
    return hash == nullptr || hash[0] == '*' ? std::string() : hash;
}

}  // namespace

std::string hash_password(std::string_view password, int cost) {
    if (password.find('\0') != std::string_view::npos)
        throw Error("password contains a NUL character");
    const std::string random = random_bytes(16);
    char setting[CRYPT_GENSALT_OUTPUT_SIZE];
    const bool has_salt =
        crypt_gensalt_rn("$2b$", static_cast<unsigned long>(cost), random.data(),
                         static_cast<int>(random.size()), setting, sizeof(setting)) != nullptr;
    std::string hash = has_salt ? crypt_hash(std::string(password), setting) : std::string();
    if (hash.empty()) throw Error("cannot hash a password at cost {}", cost);
    return hash;
}

bool password_matches(std::string_view password, const std::string& hash) {
    if (password.find('\0') != std::string_view::npos || hash.empty()) return false;
    return crypt_hash(std::string(password), hash) == hash;
}

}  // namespace qv
