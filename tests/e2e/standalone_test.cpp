#include <fmt/format.h>
#include <gmock/gmock.h>

#include <chrono>
#include <csignal>

#include "base/file.h"
#include "base/time.h"
#include "model/alias.h"
#include "storage/create_storage.h"
#include "support/game_server.h"
#include "support/paths.h"
#include "support/program.h"
#include "support/standalone_config.h"
#include "support/temp_dir.h"

// The executable against a simulated game server.
namespace qv {
namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing::SizeIs;

class Standalone : public testing::Test {
protected:
    // Starts the bot and waits until it is ready.
    std::unique_ptr<test::Program> start(bool with_game_log = true) const {
        const std::string game_log = with_game_log ? server_.log_path().string() : "";
        replace_file(directory_ / "bot.toml",
                     test::standalone_config(server_, database_, game_log));
        auto bot = std::make_unique<test::Program>(std::vector<std::string>{
            test::quorvane_executable(), (directory_ / "bot.toml").string()});
        const bool is_ready =
            bot->wait_for(with_game_log ? "Log tailer active" : "Press Ctrl+C to stop");
        EXPECT_TRUE(is_ready) << bot->output();
        return bot;
    }

    test::GameServer server_{{.logs_userinfo = false}};
    test::TempDir directory_;
    std::string database_ = "sqlite://" + (directory_ / "bot.db").string();
};

TEST_F(Standalone, greets_a_new_and_a_returning_player) {
    const auto bot = start();
    server_.join(3, {.name = "Rico", .guid = "GUID1"});
    EXPECT_TRUE(server_.wait_for("dumpuser 3"));
    EXPECT_TRUE(
        server_.wait_for("tell 3 ^7Welcome to the server, ^2Rico^7! Type ^3!help^7 for commands."));

    const std::string day = sql_time(now()).substr(0, 10);
    server_.leave(3);
    server_.join(3, {.name = "Rico", .guid = "GUID1"});
    EXPECT_THAT(server_.wait_for_any("tell 3 ^7Welcome back, ^2Rico^7! You were last seen ^3"),
                HasSubstr(day));

    const auto storage = create_storage(database_);
    const auto players = storage->find_clients("Rico");
    ASSERT_THAT(players, SizeIs(1));
    const auto names = storage->get_aliases(players[0].id);
    ASSERT_THAT(names, SizeIs(1));
    EXPECT_EQ(names[0].alias, "Rico");
}

// A player whose "dumpuser" is not answered at first, at the poller's real periods.
TEST_F(Standalone, identifies_a_late_player_and_applies_stored_rights) {
    const auto storage = create_storage(database_);
    Client admin("GUID1", "Rico");
    admin.group_bits = std::uint64_t{1} << 60;
    admin.id = storage->save_client(admin);

    const auto bot = start();
    server_.ignore("dumpuser 3", 2);
    server_.join(3, {.name = "Rico", .guid = "GUID1", .auth = "rico"});
    EXPECT_TRUE(bot->wait_for("Poller: promoted late-guid client to DB", 30s));
    server_.say(3, "!leveltest");
    EXPECT_TRUE(server_.wait_for("tell 3 ^3Rico ^7is Full Admin (level ^260^7)"));

    storage->set_client_group_bits(admin.id, 2);
    // The poller saves the account after each "dumpuser", and asks for the server info next.
    const auto polls = server_.commands("dumpuser 3").size();
    ASSERT_TRUE(server_.wait_for("serverinfo"));  // from the start-up
    ASSERT_TRUE(server_.wait_for("serverinfo", 60s));
    EXPECT_GT(server_.commands("dumpuser 3").size(), polls);
    EXPECT_EQ(storage->get_client(admin.id)->group_bits, 2U);
    EXPECT_THAT(server_.commands("clientkick"), IsEmpty());
}

TEST_F(Standalone, shuts_down_in_order_without_a_game_log) {
    const auto bot = start(false);
    bot->signal(SIGINT);
    EXPECT_EQ(bot->wait(), 0);
    const std::string log = bot->output();
    EXPECT_LT(log.find("Event handler stopped"), log.find("Quorvane shutdown complete"));
    EXPECT_THAT(log, HasSubstr("Quorvane shutdown complete"));
}

TEST_F(Standalone, exits_immediately_with_a_game_log_and_keeps_stored_data) {
    for (const int signal : {SIGINT, SIGTERM}) {
        const auto bot = start();
        const std::string guid = fmt::format("GUID{}", signal);
        server_.join(signal, {.name = "Rico", .guid = guid});
        server_.say(signal, "!time");  // answered once the player is stored
        EXPECT_NE(server_.wait_for_any(fmt::format("tell {} ", signal)), "");
        bot->signal(signal);
        EXPECT_EQ(bot->wait(), 128 + signal);
        EXPECT_THAT(bot->output(), Not(HasSubstr("Quorvane shutdown complete")));
        EXPECT_TRUE(create_storage(database_)->get_client_by_guid(guid));
    }
}

}  // namespace
}  // namespace qv
