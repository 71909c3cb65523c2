#include "web/passwords.h"

#include <algorithm>

#include "base/password.h"

namespace qv::web {
namespace {

FairSemaphore& hashing_semaphore() {
    static FairSemaphore semaphore(/*permits=*/2, /*queue_limit=*/16);
    return semaphore;
}

}  // namespace

HashingPermit::HashingPermit(const Call& call)
    : permit_(hashing_semaphore(), call.request.peer_address) {
    if (!permit_) throw Failure(429, "Too many sign-in attempts, please try again");
}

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
