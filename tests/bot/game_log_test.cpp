#include "bot/game_log.h"

#include <gtest/gtest.h>

#include "base/file.h"
#include "bot/poller.h"
#include "bot/startup_sync.h"
#include "bot_parts.h"

namespace qv {
namespace {

// The first player to join after the bot's start can hide their GUID behind a line feed.
TEST(GameLog, knows_from_earlier_lines_that_the_game_logs_guids) {
    test::BotParts parts;
    std::stop_source stopped;
    stopped.request_stop();
    const auto allows_dumpuser = [&] {
        GameLog log(parts.server.log_path(), std::chrono::milliseconds(2), "");
        EXPECT_TRUE(log.open(parts.bot));
        Queue<Event> queue(1);
        log.follow(parts.bot, queue, stopped.get_token());
        return parts.clients.slots()->allows_dumpuser(parts.bot.player_in_slot("1"));
    };
    EXPECT_TRUE(allows_dumpuser());
    parts.server.join(1, {.name = "Rico"});
    for (int i = 0; i < 2000; ++i) parts.server.hit(1, 1);  // 100 KB
    EXPECT_FALSE(allows_dumpuser());
}

// Any of them may have sent a userinfo that crashes the game server at the next "dumpuser".
TEST(GameLog, identifies_the_players_who_are_connected_when_the_bot_starts) {
    test::BotParts parts;
    const std::string oversized = "\\x\\" + std::string(600, 'x');
    parts.server.join(1, {.name = "Rico", .guid = "GUID1"});
    parts.server.join(2, {.name = "Mallory", .forged_keys = "\\x\\\n" + oversized});
    parts.server.join(3, {.name = "Trudy", .forged_keys = "\\cl_guid\\GUID3\\x\\\n" + oversized});
    parts.server.join(4, {.name = "Mallory", .forged_keys = oversized});
    parts.server.leave(4);
    parts.server.join(4, {.name = "Ana", .guid = "GUID4"});
    parts.server.join(6, {.name = "x\n 7 0 50 y"});  // forges a row for slot 7
    parts.server.join(7, {.name = "Lena", .guid = "GUID7"});
    parts.server.join(8, {.name = "", .guid = "GUID8"});
    parts.server.join(9, {.name = "Boss", .guid = "GUID9"});
    parts.server.write_log("ClientConnect: 9");  // somebody whose userinfo is not logged yet
    GameLog log(parts.server.log_path(), std::chrono::milliseconds(2), "");
    ASSERT_TRUE(log.open(parts.bot));
    parts.server.join(5, {.name = "Mallory", .forged_keys = oversized});
    synchronize(parts.bot, standalone_wording);
    EXPECT_EQ(parts.server.commands("dumpuser").size(), 0u);
    EXPECT_EQ(parts.clients.get_by_cid("1").value().guid, "GUID1");
    EXPECT_EQ(parts.clients.get_by_cid("2").value().name, "Mallory");
    EXPECT_EQ(parts.clients.get_by_cid("3").value().guid, "GUID3");
    EXPECT_EQ(parts.clients.get_by_cid("4").value().guid, "GUID4");
    EXPECT_EQ(parts.clients.get_by_cid("7").value().guid, "GUID7");
    EXPECT_EQ(parts.clients.get_by_cid("8").value().guid, "GUID8");
    EXPECT_EQ(parts.clients.get_by_cid("9").value().guid, "");
}

// A lost datagram joins two rows of the list, for example with that of one of the game's bots.
TEST(GameLog, corrects_a_player_whose_address_was_damaged_in_the_first_list) {
    for (const char* damaged : {"25000bot", "10.0.0.77"}) {
        for (const std::string guid : {"GUID1", ""}) {
            test::BotParts parts;
            parts.server.join(1, {.guid = guid, .ip = "10.0.0.5", .has_guid = !guid.empty()});
            GameLog log(parts.server.log_path(), std::chrono::milliseconds(2), "");
            ASSERT_TRUE(log.open(parts.bot));
            parts.clients.slots()->userinfo_logged(2, "GUID2", {});
            parts.game.change([](Game& game) { game.follows_log = true; });
            const auto list_address = [&](const char* ip) {
                parts.server.change_userinfo(1, [&](test::GamePlayer& player) { player.ip = ip; });
            };
            list_address(damaged);
            synchronize(parts.bot, standalone_wording);
            list_address("10.0.0.5");
            Poller(parts.bot, [](const Event&) {}).tick(1);
            EXPECT_EQ(parts.clients.get_by_cid("1").value().guid, guid) << damaged;
            EXPECT_EQ(parts.clients.get_by_cid("1").value().ip, "10.0.0.5") << damaged;
        }
    }
}

TEST(GameLog, ignores_the_rest_of_a_line_at_which_the_earlier_text_begins) {
    const test::BotParts parts;
    const auto path = parts.directory / "cut.log";
    replace_file(path, "ClientUserinfo: 1 \\ip\\10.0.0.5:27960\\cl_guid\\ADMIN\n  0:01 Warmup:\n");
    GameLog log(path, std::chrono::milliseconds(2), "");
    ASSERT_TRUE(log.open(parts.bot));
    EXPECT_FALSE(parts.clients.slots()->logged_guid("1", "10.0.0.5"));
}

// Until then, the table is only as new as the last poll.
TEST(GameLog, identifies_who_has_taken_a_slot_before_the_log_could_be_opened) {
    for (const bool is_silent : {false, true}) {
        test::BotParts parts;
        for (const int slot : {1, 2, 3}) {
            parts.server.join(slot, {.name = "Rico", .ip = "10.0.0.5"});
        }
        synchronize(parts.bot, standalone_wording);
        Poller poller(parts.bot, [](const Event&) {});
        poller.tick(1);
        for (const int slot : {1, 2}) parts.server.leave(slot);
        parts.server.join(1, {.name = "Ana", .guid = "ANA", .ip = "10.0.0.5"});
        parts.server.join(2, {.name = "Cheetah", .ip = "bot"});
        const std::string guid = parts.clients.get_by_cid("3").value().guid;
        GameLog log(parts.server.log_path(), std::chrono::milliseconds(2), "");
        ASSERT_TRUE(log.open(parts.bot));
        parts.game.change([](Game& game) { game.follows_log = true; });
        if (is_silent) parts.server.ignore("status", 2);
        synchronize(parts.bot, standalone_wording);
        if (is_silent) poller.tick(2);
        EXPECT_EQ(parts.clients.get_by_cid("1").value().guid, "ANA");
        EXPECT_FALSE(parts.clients.get_by_cid("2"));
        EXPECT_EQ(parts.clients.get_by_cid("3").value().guid, guid);
        EXPECT_TRUE(parts.clients.slots()->still_holds(parts.bot.player_in_slot("3")));
    }
}

}  // namespace
}  // namespace qv
