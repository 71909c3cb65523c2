#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <atomic>
#include <latch>
#include <thread>
#include <vector>

#include "base/file.h"
#include "base/log.h"
#include "base/text.h"
#include "model/accounts.h"
#include "web/first_account.h"
#include "web_app.h"

namespace qv::web {
namespace {

using testing::HasSubstr;
using testing::Not;

std::string body(const std::string& name, const std::string& password) {
    return record::to_json({{"username", name}, {"password", password}});
}

TEST(SignIn, returns_a_usable_token) {
    WebApp app;
    const Storage::Id id = app.add_user("ann", "pass word", "viewer");
    const Response response = app.post("/api/v1/auth/login", body("ann", "pass word"));
    ASSERT_EQ(response.status, 200) << response.body;
    const Json result = Json::parse(response.body);
    const Json user = {{"id", id}, {"username", "ann"}, {"role", "viewer"}};
    EXPECT_EQ(result["user"], user);

    app.authorization = "Bearer " + result["token"].get<std::string>();
    EXPECT_EQ(Json::parse(app.get("/api/v1/auth/me").body), user);
}

TEST(SignIn, does_not_reveal_whether_a_name_exists) {
    const log::Capture log;
    WebApp app;
    app.add_user("ann", "right");
    for (const auto& [name, password] : std::initializer_list<std::pair<std::string, std::string>>{
             {"ann", "wrong"},
             {"ann", ""},
             {"ann", std::string("right\0x", 7)},
             {"bob", "nobody"}}) {
        const Response response = app.post("/api/v1/auth/login", body(name, password));
        EXPECT_EQ(response.status, 401) << name;
        EXPECT_EQ(response.body, R"({"error":"Invalid username or password"})");
    }
    EXPECT_THAT(log.text(), HasSubstr("Sign-in refused username=bob address=192.0.2.9"));
    EXPECT_THAT(log.text(), Not(HasSubstr("wrong")));
}

TEST(SignIn, is_rejected_when_the_queue_is_full) {
    WebApp app;
    AdminUser user;
    user.username = "slow";
    user.password_hash = hash_password("right", 11);  // takes a tenth of a second
    app.storage->save_admin_user(user);

    std::latch ready(40);
    std::atomic<int> signed_in = 0;
    std::atomic<int> rejected = 0;
    {
        std::vector<std::jthread> browsers;
        for (int i = 0; i < 40; ++i) {
            browsers.emplace_back([&] {
                ready.arrive_and_wait();
                const int status = app.post("/api/v1/auth/login", body("slow", "right")).status;
                if (status == 200) ++signed_in;
                if (status == 429) ++rejected;
            });
        }
    }
    EXPECT_GE(signed_in, 18);  // two at once, and sixteen who waited
    EXPECT_GT(rejected, 0);
    EXPECT_EQ(signed_in + rejected, 40);
    EXPECT_EQ(app.post("/api/v1/auth/login", body("slow", "right")).status, 200);
}

class FirstAccount : public testing::Test {
protected:
    // The application as it starts with the configuration.
    AppState started() {
        return {.config = app.config,
                .config_path = app.directory / "quorvane.toml",
                .storage = *app.storage,
                .bot_context = nullptr,
                .tokens = Tokens("x"),
                .live_feed = app.live_feed,
                .password_cost = 4,
                .dummy_password_hash = {}};
    }

    WebApp app;
};

TEST_F(FirstAccount, has_the_configured_password) {
    const log::Capture log;
    app.config.web.admin_password = "chosen";
    ensure_first_account(started());
    EXPECT_EQ(app.post("/api/v1/auth/login", body("admin", "chosen")).status, 200);
    EXPECT_THAT(log.text(), Not(HasSubstr("chosen")));

    app.config.web.admin_password = "changed later";
    ensure_first_account(started());
    EXPECT_EQ(app.post("/api/v1/auth/login", body("admin", "changed later")).status, 401);
    EXPECT_EQ(app.storage->get_admin_users().size(), 1U);
}

TEST_F(FirstAccount, otherwise_gets_a_random_password_in_a_private_file) {
    const log::Capture log;
    std::filesystem::create_directory(app.directory / "data");
    app.config.quorvane.database = "sqlite://" + (app.directory / "data/bot.db").string();
    const std::string file = app.directory / "data/initial-admin-password";
    replace_file(file, "of an earlier database", 0644);
    ensure_first_account(started());

    const std::string password(trim(read_file(file)));
    EXPECT_GE(password.size(), 16U);
    EXPECT_EQ(app.post("/api/v1/auth/login", body("admin", password)).status, 200);
    struct stat status{};
    stat(file.c_str(), &status);
    EXPECT_EQ(status.st_mode & 0777, 0600U);
    EXPECT_THAT(log.text(), HasSubstr(file));
    EXPECT_THAT(log.text(), Not(HasSubstr(password)));
}

TEST_F(FirstAccount, is_not_made_when_its_password_would_be_lost) {
    app.config.quorvane.database = "sqlite:///nowhere/bot.db";
    EXPECT_THROW(ensure_first_account(started()), Error);
    EXPECT_TRUE(app.storage->get_admin_users().empty());
}

TEST_F(FirstAccount, is_not_made_when_the_accounts_cannot_be_read) {
    app.storage->shutdown();
    EXPECT_THROW(ensure_first_account(started()), Error);
}

}  // namespace
}  // namespace qv::web
