#include <atomic>
#include <semaphore>

#include "base/log.h"
#include "base/password.h"
#include "model/accounts.h"
#include "web/route.h"

namespace qv::web {
namespace {

struct LoginBody {
    std::string username;
    std::string password;

    QV_RECORD(LoginBody,
              QV_FIELD(username),
              QV_FIELD(password).secret());
};

// Checking a password is slow on purpose. A few at a time leave the processors to the bot, however
// many try; who comes when others already wait for long is turned away.
bool matches(std::string_view password, const std::string& hash) {
    constexpr int most_waiting = 16;
    static std::counting_semaphore free_places(2);
    static std::atomic<int> waiting = 0;

    if (++waiting > most_waiting) {
        --waiting;
        throw Failure(429, "Too many people sign in at the moment, please try again");
    }
    free_places.acquire();
    --waiting;
    const struct Place {
        ~Place() { free_places.release(); }
    } place;
    return password_matches(password, hash);
}

Json user_value(std::int64_t id, const std::string& username, const std::string& role) {
    return {{"id", id}, {"username", username}, {"role", role}};
}

Response login(const Call& call) {
    const auto body = call.body<LoginBody>();
    const auto user = call.app.storage.get_admin_user(body.username);
    const std::string& hash = user ? user->password_hash : call.app.dummy_password_hash;
    if (!matches(body.password, hash) || !user) {
        log::warn("Sign-in refused",
                  {{"username", body.username}, {"address", call.request.peer_address}});
        throw Failure(401, "Invalid username or password");
    }
    return json({{"token", call.app.tokens.issue(*user)},
                 {"user", user_value(user->id, user->username, user->role)}});
}

Response signed_in_user(const Call& call) {
    return json(user_value(call.claims.user_id, call.claims.sub, call.claims.role));
}

using enum Guard;

constexpr Route routes[] = {
    {"POST", "/auth/login", Anyone, login, "Sign in; returns a token"},
    {"GET", "/auth/me", AuthUser, signed_in_user, "The signed-in user"},
};

}  // namespace

RouteTable auth_routes() {
    return routes;
}

}  // namespace qv::web
