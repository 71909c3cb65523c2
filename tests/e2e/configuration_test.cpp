#include <gmock/gmock.h>

#include <csignal>

#include "base/file.h"
#include "base/pattern.h"
#include "base/text.h"
#include "base/thread.h"
#include "config/config.h"
#include "model/accounts.h"
#include "model/chat.h"
#include "net/listen.h"
#include "record/json.h"
#include "storage/create_storage.h"
#include "storage/mysql/connection.h"
#include "storage/sqlite/connection.h"
#include "support/api_client.h"
#include "support/environment.h"
#include "support/eventually.h"
#include "support/example_server_cfg.h"
#include "support/fleet.h"
#include "support/free_port.h"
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

// Sets one value, given as "table.key", and expects a refusal that names it and changes nothing.
void expect_refused(const test::ApiClient& api, const std::string& file, std::string_view key,
                    const Json& value) {
    SCOPED_TRACE(fmt::format("{} = {}", key, value.dump()));
    const std::string before = read_file(file);
    const auto names = split(key, '.');
    const auto response = api.put("/config", {{names[0], {{names[1], value}}}});
    EXPECT_EQ(response.status, 400);
    EXPECT_THAT(response.body, HasSubstr(fmt::format("Invalid configuration: {}: ", key)));
    EXPECT_EQ(read_file(file), before);
    replace_file(file, before);
}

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
        web_port = parse_number<std::uint16_t>(port.value()[1]).value();
        api = test::ApiClient(fmt::format("http://127.0.0.1:{}/api/v1", web_port));
    }

    test::GameServer game;
    test::TempDir directory;
    const std::string file = directory / "bot.toml";
    const std::string database = "sqlite://" + (directory / "bot.db").string();
    std::optional<test::Program> bot;
    std::uint16_t web_port = 0;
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

TEST_F(Configuration, a_value_that_would_break_the_next_start_is_refused) {
    const std::uint16_t taken_port = test::free_port();
    const Descriptor listener = net::bind_reuse(net::address_text("127.0.0.1", taken_port));
    const std::string here = "sqlite://" + directory.path().string();
    sql::SqliteConnection(directory / "other.db").run_once("CREATE TABLE clients (id INTEGER)");
    const std::string other = read_file(directory / "other.db");
    const std::pair<std::string_view, Json> cases[] = {
        {"server.public_ip", "127.0.0.1:27960"},
        {"server.public_ip", "no such host"},
        {"server.public_ip", " "},
        {"server.rcon_ip", "[::1]:27960"},
        {"server.rcon_ip", ""},
        {"server.port", "27960"},
        {"quorvane.database", "quorvane.db"},
        {"quorvane.database", "postgres://localhost/qv"},
        {"quorvane.database", "sqlite://"},
        {"quorvane.database", here},
        {"quorvane.database", here + "/absent/new.db"},
        {"quorvane.database", here + "/bot.toml"},
        {"quorvane.database", here + "/bot.toml/new.db"},
        {"quorvane.database", here + "/other.db"},
        {"quorvane.database", here + "/bot.db?mode=ro"},
        {"quorvane.database", here + "/new.db?mode=ro"},
        {"quorvane.database", here + "/new.db?mode=rw"},
        {"quorvane.database", here + "/new.db?mode=fast"},
        {"quorvane.database", "sqlite:///proc/new.db"},
        {"quorvane.database", "mysql://qv@127.0.0.1"},
        {"quorvane.database", "mysql://qv@127.0.0.1:1/qv"},
        {"web.bind_address", "localhost"},
        {"web.bind_address", "127.0.0.1:2727"},
        {"web.bind_address", "203.0.113.77"},
        {"web.bind_address", ""},
        {"web.port", taken_port},
        {"web.port", 65536},
        {"web.admin_password", std::string("pass\0word", 9)},
    };
    ASSERT_NO_FATAL_FAILURE(restart());
    for (const auto& [key, value] : cases) expect_refused(api, file, key, value);
    EXPECT_FALSE(std::filesystem::exists(directory / "new.db"));
    EXPECT_TRUE(read_file(directory / "other.db") == other);
}

TEST_F(Configuration, the_bot_starts_with_accepted_values) {
    const std::uint16_t port = test::free_port();
    rewrite_config(file, [&](Json& root) { root["web"]["port"] = port; });
    ASSERT_NO_FATAL_FAILURE(restart());
    const Descriptor listener = net::bind_reuse(net::address_text("127.0.0.2", port));
    expect_refused(api, file, "web.bind_address", "127.0.0.2");

    const std::string new_database = directory / "new.db";
    const Json changes = {{"server", {{"public_ip", "127.1 "}}},
                          {"quorvane", {{"database", " sqlite://" + new_database + " "}}},
                          {"web", {{"bind_address", "\t::ffff:127.0.0.1"}}}};
    ASSERT_THAT(api.put("/config", changes).body, HasSubstr("Configuration saved"));
    EXPECT_FALSE(std::filesystem::exists(new_database));

    ASSERT_NO_FATAL_FAILURE(restart());
    EXPECT_TRUE(std::filesystem::exists(new_database));
    EXPECT_THAT(api.get("/server/cvar/mapname").body, HasSubstr("ut4_casa"));
    EXPECT_EQ(api.put("/config", {{"quorvane", {{"database", database}}}}).status, 200);
}

TEST_F(Configuration, the_port_that_the_system_chose_counts_as_free) {
    ASSERT_NO_FATAL_FAILURE(restart());
    EXPECT_EQ(api.put("/config", {{"web", {{"port", web_port}}}}).status, 200);
}

TEST(MasterConfiguration, is_checked_for_what_a_master_needs) {
    test::MasterProcess master;
    const std::string file = master.config_path();
    expect_refused(master.api(), file, "quorvane.database", "quorvane.db");
    expect_refused(master.api(), file, "web.bind_address", "localhost");
    expect_refused(master.api(), file, "web.port", QuorvaneConfig::from_file(file).master->port);
    // Nothing listens on this one yet.
    const std::uint16_t next_port = test::free_port();
    rewrite_config(file, [&](Json& root) { root["master"]["port"] = next_port; });
    expect_refused(master.api(), file, "web.port", next_port);

    // Only the bots resolve the address of their master.
    const Json changes = {{"server", {{"public_ip", "master.invalid"}}}};
    ASSERT_EQ(master.api().put("/config", changes).status, 200);
    master.restart();
    EXPECT_EQ(master.api().get("/config").json()["config"]["server"]["public_ip"],
              "master.invalid");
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
