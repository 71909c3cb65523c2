#include <gmock/gmock.h>

#include <atomic>
#include <latch>

#include "base/file.h"
#include "response_helpers.h"
#include "support/environment.h"
#include "web_app.h"

namespace qv::web {
namespace {

namespace fs = std::filesystem;
using testing::StartsWith;

constexpr std::string_view minimal_config =
    "# comment\n[quorvane]\nbot_name = 'b'\ndatabase = 'sqlite://x'\nlogfile = ''\n"
    "[server]\npublic_ip = '127.0.0.1'\nport = 27960\nrcon_password = 'old'\n";

class FirstRunSetup : public testing::Test {
protected:
    Response post(const std::string& route, const Json& body) const {
        return app_.post("/api/v1/setup/" + route, body.dump());
    }
    Response complete(Json body = Json::object()) const {
        body.emplace("admin_username", " bo ");
        body.emplace("admin_password", "secret");
        return post("complete", body);
    }
    bool needs_setup() const { return body_of(app_.get("/api/v1/setup/status"))["needs_setup"]; }

    // Every route but the status.
    void expect_closed(int status) const {
        EXPECT_EQ(complete().status, status);
        for (const std::string route : {"browse", "scan-configs", "analyze-cfg"}) {
            EXPECT_EQ(post(route, Json::object()).status, status) << route;
        }
    }

    test::TempDir home_;
    test::ScopedEnvironment home_variable_{"HOME", home_.path()};
    test::ScopedEnvironment profile_variable_{"USERPROFILE", ""};
    WebApp app_;
};

TEST_F(FirstRunSetup, creates_the_account_saves_the_settings_and_closes) {
    replace_file(app_.state.config_path, minimal_config);
    EXPECT_TRUE(needs_setup());
    EXPECT_EQ(error_of(complete({{"admin_username", " "}})), "400 Admin username is required");
    EXPECT_EQ(complete({{"admin_password", "short"}}).status, 400);

    EXPECT_EQ(
        complete({{"server_port", 27961}, {"rcon_password", "new"}, {"game_log", "/srv/a.log "}})
            .body,
        R"({"ok":true,"message":"Setup complete! You can now log in."})");

    EXPECT_TRUE(password_matches("secret", app_.storage->get_admin_user("bo")->password_hash));
    const auto config = QuorvaneConfig::from_file(app_.state.config_path);
    EXPECT_EQ(config.server.port, 27961);
    EXPECT_EQ(config.server.rcon_password, "new");
    EXPECT_EQ(config.server.game_log, "/srv/a.log");
    EXPECT_EQ(config.server.public_ip, "127.0.0.1");
    EXPECT_FALSE(needs_setup());
    expect_closed(403);
}

TEST_F(FirstRunSetup, is_not_opened_by_a_store_error) {
    app_.storage->shutdown();
    expect_closed(500);
    EXPECT_EQ(body_of(app_.get("/api/v1/setup/status"))["needs_setup"], nullptr);
}

TEST_F(FirstRunSetup, creates_no_account_when_the_settings_cannot_be_applied) {
    EXPECT_EQ(complete({{"bot_name", "c"}}).status, 500);
    for (const std::string_view text : {"not = toml =", "[quorvane]\n"}) {
        replace_file(app_.state.config_path, text);
        EXPECT_EQ(complete({{"bot_name", "c"}}).status, 500) << text;
    }
    EXPECT_TRUE(needs_setup());
}

TEST_F(FirstRunSetup, refuses_an_address_that_would_stop_the_bot) {
    replace_file(app_.state.config_path, minimal_config);
    for (const std::string address :
         {"127.0.0.1:27960", "no such host", "udp://127.0.0.1", " ", ""}) {
        EXPECT_THAT(error_of(complete({{"server_ip", address}})),
                    StartsWith("400 Invalid configuration: server.public_ip: "))
            << address;
    }
    EXPECT_EQ(read_file(app_.state.config_path), minimal_config);

    EXPECT_EQ(complete({{"server_ip", " 127.0.0.2 "}}).status, 200);
    EXPECT_EQ(QuorvaneConfig::from_file(app_.state.config_path).server.public_ip, "127.0.0.2");
}

TEST_F(FirstRunSetup, simultaneous_completions_create_one_account) {
    constexpr int callers = 8;
    std::latch start(callers);
    std::atomic<int> successes = 0;
    std::vector<std::jthread> threads;
    for (int caller = 0; caller < callers; ++caller) {
        threads.emplace_back([&, caller] {
            start.arrive_and_wait();
            successes += complete({{"admin_username", std::to_string(caller)}}).status == 200;
        });
    }
    threads.clear();
    EXPECT_EQ(successes, 1);
    EXPECT_EQ(app_.storage->get_admin_users().size(), 1U);
}

TEST_F(FirstRunSetup, reads_game_files_in_the_home_directory) {
    const fs::path game = fs::canonical(home_.path()) / "q3ut4";
    fs::create_directory(game);
    replace_file(game / "server.cfg", "set g_log games.log\nseta rconPassword \"pw\"\n");

    const Json top = body_of(post("browse", {{"path", home_.path().string() + "/"}}));
    EXPECT_EQ(top.at("parent"), nullptr);
    EXPECT_EQ(top["entries"].dump(), R"([{"is_dir":true,"name":"q3ut4","size":0}])");
    EXPECT_EQ(body_of(post("browse", {{"path", game}}))["parent"], game.parent_path().string());
    EXPECT_EQ(body_of(post("scan-configs", {}))["directories_searched"].at(0),
              (home_ / "q3ut4").string());

    const Json analysis = body_of(post("analyze-cfg", {{"path", "~/q3ut4/server.cfg"}}));
    EXPECT_EQ(analysis["settings"], (Json{{"game_log", game / "games.log"},
                                          {"gametype", nullptr},
                                          {"hostname", nullptr},
                                          {"port", nullptr},
                                          {"rcon_password", "pw"}}));
    EXPECT_EQ(analysis["checks"].size(), 5U);
    EXPECT_EQ(analysis["all_settings"].size(), 2U);

    const fs::path default_log = home_ / ".q3a/q3ut4/games.log";
    fs::create_directories(default_log.parent_path());
    replace_file(default_log, "");
    EXPECT_EQ(body_of(post("analyze-cfg", {{"path", game / "server.cfg"}}))["settings"]["game_log"],
              default_log.string());
}

TEST_F(FirstRunSetup, refuses_paths_outside_the_home_directory) {
    replace_file(app_.directory / "outside.cfg", "set rconPassword pw");
    replace_file(home_ / "notes.txt", "");
    fs::create_symlink(app_.directory / "outside.cfg", home_ / "link.cfg");
    fs::create_directory_symlink(app_.directory.path(), home_ / "link");
    const std::string home = home_.path();
    const std::string nul(1, '\0');

    const std::tuple<std::string, std::string, std::string> cases[] = {
        {"browse", "~/q3ut4", "400 Path must be absolute"},
        {"browse", home + "/missing", "400 Invalid path: "},
        {"browse", home + nul + "x", "400 Invalid path: "},
        {"browse", home + "/..", "403 Browsing is restricted to the home directory"},
        {"browse", home + "/link", "403 Browsing is restricted to the home directory"},
        {"browse", home + "/notes.txt", "400 Path is not a directory"},
        {"analyze-cfg", home + "/notes.txt", "400 Only .cfg files can be read"},
        {"analyze-cfg", home + "/notes.txt" + nul + ".cfg", "400 "},
        {"analyze-cfg", home + "/link.cfg", "403 File must be within the home directory"},
    };
    for (const auto& [route, path, error] : cases) {
        EXPECT_THAT(error_of(post(route, {{"path", path}})), StartsWith(error)) << path;
    }

    for (const std::string unusable : {"", "relative"}) {
        const test::ScopedEnvironment variable("HOME", unusable);
        EXPECT_EQ(error_of(post("browse", {{"path", "/"}})), "500 Cannot determine home directory");
    }
}

}  // namespace
}  // namespace qv::web
