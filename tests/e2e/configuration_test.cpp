#include <gmock/gmock.h>

#include <csignal>

#include "base/file.h"
#include "base/pattern.h"
#include "base/text.h"
#include "base/thread.h"
#include "model/accounts.h"
#include "model/chat.h"
#include "record/json.h"
#include "storage/create_storage.h"
#include "storage/mysql/connection.h"
#include "support/api_client.h"
#include "support/environment.h"
#include "support/eventually.h"
#include "support/example_server_cfg.h"
#include "support/game_server.h"
#include "support/mariadb.h"
#include "support/paths.h"
#include "support/program.h"
#include "support/standalone_config.h"

// Changes made in the web interface that take effect when the executable is started again.
namespace qv {
namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;
using testing::Not;

class Configuration : public testing::Test {
protected:
    Configuration() {
        replace_file(
            file,
            test::standalone_config(game, database) +
                fmt::format("[web]\nenabled = true\nbind_address = '127.0.0.1'\nport = 0\n"
                            "jwt_secret = 'signing key'\nadmin_password = 'first password'\n"
                            "[[plugins]]\nname = 'chatlogger'\nsettings = {{ log_dir = '{}' }}\n",
                            directory.path().string()));
    }

    // Starts the bot, or stops and starts it, and signs in.
    void restart() {
        ASSERT_NO_FATAL_FAILURE(restart_web_interface());
        ASSERT_TRUE(bot->wait_for("Log tailer active", 60s)) << bot->output();
        api.sign_in("admin", "first password");
    }

    // The same without waiting for the game log, and without signing in.
    void restart_web_interface() {
        if (bot) {
            bot->signal(SIGTERM);
            bot->wait();
        }
        bot.emplace(std::vector<std::string>{test::quorvane_executable(), file});
        ASSERT_TRUE(bot->wait_for("Web interface started", 60s)) << bot->output();
        const std::string output = bot->output();
        const auto port = Pattern(R"(Web interface started.* port=(\d+))").match(output);
        api = test::ApiClient(fmt::format("http://127.0.0.1:{}/api/v1", port.value()[1]));
    }

    test::GameServer game;
    test::TempDir directory;
    const std::string file = directory / "bot.toml";
    const std::string database = "sqlite://" + (directory / "bot.db").string();
    std::optional<test::Program> bot;
    test::ApiClient api{""};
};

TEST_F(Configuration, a_round_trip_keeps_the_secrets_and_applies_the_change) {
    ASSERT_NO_FATAL_FAILURE(restart());
    Json config = api.get("/config").json().at("config");
    config["map_repo"]["refresh_interval_hours"] = 7;
    ASSERT_EQ(api.put("/config", config).status, 200);

    ASSERT_NO_FATAL_FAILURE(restart());
    EXPECT_THAT(api.get("/map-repo/status").body, HasSubstr(R"("refresh_interval_hours":7)"));
    EXPECT_THAT(api.get("/server/cvar/mapname").body, HasSubstr("ut4_casa"));
    EXPECT_THAT(read_file(file),
                testing::AllOf(HasSubstr("signing key"), HasSubstr("first password")));
}

TEST_F(Configuration, the_bot_starts_with_what_the_setup_read_from_a_server_cfg) {
    const std::string cfg = game.log_path().parent_path() / "server.cfg";
    replace_file(cfg, test::example_server_cfg(game));
    const test::ScopedEnvironment home("HOME", game.log_path().parent_path());
    replace_file(file, fmt::format("[quorvane]\nbot_name = 'b'\ndatabase = '{}'\nlogfile = ''\n"
                                   "[server]\npublic_ip = '127.0.0.1'\nport = 1\n"
                                   "rcon_password = 'unknown'\n[update]\nenabled = false\n"
                                   "[web]\nenabled = true\nbind_address = '127.0.0.1'\nport = 0\n",
                                   database));
    ASSERT_NO_FATAL_FAILURE(restart_web_interface());
    const auto storage = create_storage(database);
    storage->delete_admin_user(storage->get_admin_users().at(0).id);  // opens the setup

    const Json analysis = api.post("/setup/analyze-cfg", {{"path", cfg}}).json();
    EXPECT_THAT(analysis.at("checks").dump(), Not(HasSubstr(R"("error")")));
    const Json& found = analysis.at("settings");
    const Json setup{{"admin_username", "admin"},
                     {"admin_password", "first password"},
                     {"server_port", found.at("port")},
                     {"rcon_password", found.at("rcon_password")},
                     {"game_log", found.at("game_log")}};
    ASSERT_THAT(api.post("/setup/complete", setup).body, HasSubstr("Setup complete!"));

    ASSERT_NO_FATAL_FAILURE(restart());
    EXPECT_THAT(api.post("/config/server-cfg", {{"path", cfg}}).json().at("checks").dump(),
                Not(HasSubstr(R"("error")")));
    game.join(3, {.name = "Rico"});
    game.say(3, "!leveltest");
    EXPECT_TRUE(test::eventually([&] {
        return join(game.commands("tell 3 "), "\n").find("is Guest") != std::string::npos;
    })) << bot->output();
}

TEST_F(Configuration, the_bot_moves_to_mysql_while_players_chat) {
    test::MariaDb mariadb;  // not the shared one: its password changes
    const DsnComponents server = parse_dsn(mariadb.new_database());
    const std::string password = "p@s:s/w%1";
    sql::MysqlConnection(server).run_once(fmt::format("SET PASSWORD = PASSWORD('{}')", password));
    const auto sqlite = create_storage(database);
    Penalty ban;
    ban.penalty_type = PenaltyType::Ban;
    ban.client_id = sqlite->save_client(Client("BANNED", "Cheater"));
    sqlite->save_penalty(ban);
    ASSERT_NO_FATAL_FAILURE(restart());

    std::jthread players([&](const std::stop_token& stop) {
        for (int line = 0; sleep_for(50ms, stop); ++line) {
            const int slot = line / 20 % 8;
            if (!game.player(slot)) game.join(slot, {.name = fmt::format("Player{}", slot)});
            game.say(slot, fmt::format("line {}", line));
        }
    });
    const auto chat = [](Storage& storage) { return storage.get_chat_messages(100'000, {}); };
    ASSERT_TRUE(test::eventually([&] { return chat(*sqlite).size() >= 5; })) << bot->output();
    const Json target{{"host", server.host},
                      {"port", *server.port},
                      {"username", *server.user},
                      {"password", password}};
    ASSERT_THAT(api.post("/config/migrate-to-mysql", target).body, HasSubstr("Migration complete"));
    players = {};
    EXPECT_THAT(bot->output(), Not(testing::ContainsRegex("p(@|%40)s")));

    const auto mysql = create_storage(fmt::format("mysql://{}:p%40s%3As%2Fw%251@{}:{}/quorvane",
                                                  *server.user, server.host, *server.port));
    const std::vector<ChatMessage> copied = chat(*mysql);
    ASSERT_GE(copied.size(), 5u);
    EXPECT_EQ(record::to_json(copied),
              record::to_json(sqlite->get_chat_messages(100'000, copied.front().id + 1)));

    for (const int slot : game.slots()) game.leave(slot);
    ASSERT_NO_FATAL_FAILURE(restart());
    EXPECT_THAT(bot->output(), HasSubstr("MySQL storage connected"));
    game.join(9, {.name = "Cheater", .guid = "BANNED"});
    EXPECT_TRUE(test::eventually([&] { return !game.player(9); })) << bot->output();
}

}  // namespace
}  // namespace qv
