#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "model/accounts.h"
#include "record/table.h"

namespace qv::web {

// The identity in a token. It is trusted until it expires, even if the account changes.
struct Claims {
    std::string sub;  // the user name
    std::int64_t user_id = 0;
    std::string role;
    std::int64_t exp = 0;  // UNIX seconds, like iat
    std::int64_t iat = 0;

    QV_RECORD(Claims,
              QV_FIELD(sub),
              QV_FIELD(user_id),
              QV_FIELD(role),
              QV_FIELD(exp),
              QV_FIELD(iat));
};

// Signs and checks the tokens of the web interface: JSON web tokens with HMAC-SHA-256.
class Tokens {
public:
    // For a configuration without a secret; tokens then do not survive a restart.
    explicit Tokens(std::string secret) : secret_(std::move(secret)) {}
    static std::string random_secret();

    std::string issue(const AdminUser& user) const;
    // Returns nullopt if the signature or algorithm is wrong or the token has expired.
    std::optional<Claims> check(std::string_view token) const;

private:
    std::string signature(std::string_view text) const;

    std::string secret_;
};

}  // namespace qv::web
