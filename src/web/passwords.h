#pragma once

#include <string>
#include <string_view>

#include "base/fair_semaphore.h"
#include "web/call.h"

namespace qv::web {

// Hold one while hashing or checking a password on a route that is not for administrators only.
// Hashing is slow by design: two at a time leave CPU and workers for the rest, however many are
// requested.
class HashingPermit {
public:
    // Waits for its turn. Throws Failure 429 when the queue is full.
    explicit HashingPermit(const Call& call);

private:
    const FairSemaphore::Permit permit_;
};

struct PasswordErrorTexts {
    std::string_view too_short = "Password must be at least 6 characters";
    std::string_view hash_failed = "Hash error";  // followed by the reason
};

// The hash to store for a web account. Throws Failure: 400 for a password of fewer than 6
// characters or with a NUL, 500 when hashing fails.
std::string hash_new_password(const Call& call, std::string_view password,
                              const PasswordErrorTexts& texts = {});

}  // namespace qv::web
