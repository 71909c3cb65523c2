#include "web/passwords.h"

#include <algorithm>

#include "base/password.h"

namespace qv::web {

std::string hash_new_password(const Call& call, std::string_view password,
                              const PasswordErrorTexts& texts) {
    constexpr int min_characters = 6;
    const auto starts_character = [](unsigned char byte) { return (byte & 0xC0) != 0x80; };
    if (std::ranges::count_if(password, starts_character) < min_characters) {
        throw Failure(400, std::string(texts.too_short));
    }
    if (password.find('\0') != password.npos) {
        throw Failure(400, "Password must not contain a NUL character");
    }
    try {
        return hash_password(password, call.app.password_cost);
    } catch (const Error& error) {
        throw Failure(500, "{}: {}", texts.hash_failed, error.what());
    }
}

}  // namespace qv::web
