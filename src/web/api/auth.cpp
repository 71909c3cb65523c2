#include "base/log.h"
#include "base/password.h"
#include "base/text.h"
#include "model/accounts.h"
#include "web/passwords.h"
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

Json user_value(std::int64_t id, const std::string& username, const std::string& role) {
    return {{"id", id}, {"username", username}, {"role", role}};
}

Response login(const Call& call) {
    const auto body = call.body<LoginBody>();
    // Names that earlier versions stored can have blanks around them.
    auto user = call.app.storage.get_admin_user(body.username);
    if (!user) user = call.app.storage.get_admin_user(trim(body.username));
    const std::string& hash = user ? user->password_hash : call.app.dummy_password_hash;
    const HashingPermit permit(call);
    if (!password_matches(body.password, hash) || !user) {
        log::warn("Sign-in refused", {{"username", logged_part(body.username)},
                                      {"address", call.request.peer_address}});
        throw Failure(401, "Invalid username or password");
    }
    return json({{"token", call.app.tokens.issue(*user)},
                 {"user", user_value(user->id, user->username, user->role)}});
}

Response signed_in_user(const Call& call) {
    return json(user_value(call.claims.user_id, call.claims.sub, call.claims.role));
}

}  // namespace

RouteTable auth_routes() {
    using enum Guard;
    static constexpr Route routes[] = {
        {"POST", "/auth/login", Anyone, login, "Sign in; returns a token"},
        {"GET", "/auth/me", AuthUser, signed_in_user, "The signed-in user"},
    };
    return routes;
}

}  // namespace qv::web
