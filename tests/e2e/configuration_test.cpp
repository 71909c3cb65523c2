#include <gmock/gmock.h>

#include <csignal>

#include "base/file.h"
#include "base/pattern.h"
#include "base/thread.h"
#include "model/chat.h"
#include "record/json.h"
#include "storage/create_storage.h"
#include "storage/mysql/connection.h"
#include "support/api_client.h"
#include "support/eventually.h"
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
        if (bot) {
            bot->signal(SIGTERM);
            bot->wait();
        }
        bot.emplace(std::vector<std::string>{test::quorvane_executable(), file});
        ASSERT_TRUE(bot->wait_for("Log tailer active", 60s)) << bot->output();
        ASSERT_TRUE(bot->wait_for("Web interface started", 60s)) << bot->output();
        const std::string output = bot->output();
        const auto port = Pattern(R"(Web interface started.* port=(\d+))").match(output);
        api = test::ApiClient(fmt::format("http://127.0.0.1:{}/api/v1", port.value()[1]));
        api.sign_in("admin", "first password");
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
