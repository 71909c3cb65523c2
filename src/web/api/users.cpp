#include <mutex>

#include "base/password.h"
#include "base/text.h"
#include "model/accounts.h"
#include "web/passwords.h"
#include "web/route.h"
#include "web/store_reads.h"

namespace qv::web {
namespace {

struct CreateUserBody {
    std::string username;
    std::string password;
    std::optional<std::string> role;

    QV_RECORD(CreateUserBody,
              QV_FIELD(username),
              QV_FIELD(password).secret(),
              QV_FIELD(role));
};

struct UpdateUserBody {
    std::optional<std::string> password;
    std::optional<std::string> role;

    QV_RECORD(UpdateUserBody,
              QV_FIELD(password).secret(),
              QV_FIELD(role));
};

struct ChangePasswordBody {
    std::string current_password;
    std::string new_password;

    QV_RECORD(ChangePasswordBody,
              QV_FIELD(current_password).secret(),
              QV_FIELD(new_password).secret());
};

AdminUser load_user(const Call& call, Storage::Id id) {
    return or_404(or_empty(call, [&](Storage& store) { return store.get_admin_user_by_id(id); }),
                  "User not found");
}

Response list_users(const Call& call) {
    const auto read = [](Storage& store) { return store.get_admin_users(); };
    return json({{"users", value_or_empty(call, read)}});
}

Response create_user(const Call& call) {
    const auto body = call.body<CreateUserBody>();
    const std::string invalid = "Username required, password must be at least 6 characters";
    AdminUser user;
    user.username = trim(body.username);
    if (user.username.empty()) throw Failure(400, invalid);
    user.password_hash = hash_new_password(call, body.password, {.too_short = invalid});
    user.role = body.role.value_or("admin");
    try {
        user.id = call.storage().save_admin_user(user);
    } catch (const StorageError& error) {
        const auto namesake =
            or_empty(call, [&](Storage& store) { return store.get_admin_user(user.username); });
        throw Failure(409, "Failed to create user: {}",
                      namesake ? "another account already has this name." : error.what());
    }
    return json({{"id", user.id}, {"role", user.role}, {"username", user.username}});
}

Response change_password(const Call& call) {
    const auto body = call.body<ChangePasswordBody>();
    const HashingPermit permit(call);
    const std::string hash = hash_new_password(
        call, body.new_password, {.too_short = "New password must be at least 6 characters"});

    const AdminUser user = load_user(call, call.claims.user_id);
    if (!password_matches(body.current_password, user.password_hash)) {
        throw Failure(401, "Current password is incorrect");
    }
    call.storage().update_admin_user(user.id, hash, std::nullopt);
    return ok();
}

Response update_user(const Call& call) {
    const Storage::Id id = call.id();
    const auto body = call.body<UpdateUserBody>();

    load_user(call, id);
    std::optional<std::string> hash;
    if (body.password) hash = hash_new_password(call, *body.password);
    call.storage().update_admin_user(id, hash, body.role);
    return ok();
}

Response delete_user(const Call& call) {
    const Storage::Id id = call.id();
    if (id == call.claims.user_id) throw Failure(400, "Cannot delete your own account");
    // Without any account, the setup is open to everybody. So the caller's must be left, but their
    // token can outlive it.
    static std::mutex mutex;
    const std::lock_guard lock(mutex);
    if (!call.storage().get_admin_user_by_id(call.claims.user_id)) {
        throw Failure(403, "Your account has been deleted");
    }
    call.storage().delete_admin_user(id);
    return ok();
}

}  // namespace

RouteTable user_routes() {
    using enum Guard;
    static constexpr Route routes[] = {
        {"GET", "/users", AdminOnly, list_users, "The web accounts"},
        {"POST", "/users", AdminOnly, create_user,
         "Create a web account, by default an administrator"},
        {"PUT", "/users/me/password", AuthUser, change_password, "Change the caller's password"},
        {"PUT", "/users/:id", AdminOnly, update_user, "Change an account's password or role"},
        {"DELETE", "/users/:id", AdminOnly, delete_user, "Delete a web account"},
    };
    return routes;
}

}  // namespace qv::web
