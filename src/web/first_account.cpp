#include "web/first_account.h"

#include <filesystem>

#include "base/file.h"
#include "base/log.h"
#include "base/password.h"
#include "base/random.h"
#include "model/accounts.h"

namespace qv::web {
namespace {

// Next to a SQLite database, otherwise next to the configuration file.
std::filesystem::path password_file(const AppState& app) {
    constexpr std::string_view scheme = "sqlite://";
    const std::string& database = app.config.quorvane.database;
    const bool is_file_database = database.starts_with(scheme) && !database.ends_with(":memory:");
    const std::filesystem::path sibling =
        is_file_database ? database.substr(scheme.size()) : app.config_path;
    return sibling.parent_path() / "initial-admin-password";
}

}  // namespace

void ensure_first_account(const AppState& app) {
    if (!app.storage.get_admin_users().empty()) return;

    AdminUser admin;
    admin.username = "admin";
    admin.role = "admin";
    const std::string chosen = app.config.web.admin_password.value_or("");
    const std::string password = chosen.empty() ? random_text(20) : chosen;
    admin.password_hash = hash_password(password, app.password_cost);
    if (!chosen.empty()) {
        app.storage.save_admin_user(admin);
        log::info("Created the web account with the configured password",
                  {{"username", admin.username}});
        return;
    }
    // Write the file first: an account with a lost password is useless.
    const std::filesystem::path file = password_file(app);
    std::error_code ignored;
    std::filesystem::remove(file, ignored);  // an old file would keep its mode
    replace_file(file, password + "\n", 0600);
    app.storage.save_admin_user(admin);
    log::info("Created the web account; its password is in a file",
              {{"username", admin.username}, {"file", file.string()}});
}

}  // namespace qv::web
