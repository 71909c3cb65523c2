#include "bot/game_log.h"

#include <gtest/gtest.h>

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
        EXPECT_TRUE(log.open());
        Queue<Event> queue(1);
        log.follow(parts.bot, queue, stopped.get_token());
        return parts.clients.slots()->allows_dumpuser(parts.bot.player_in_slot("1"));
    };
    EXPECT_TRUE(allows_dumpuser());
    parts.server.join(1, {.name = "Rico"});
    for (int i = 0; i < 2000; ++i) parts.server.hit(1, 1);  // 100 KB
    EXPECT_FALSE(allows_dumpuser());
}

}  // namespace
}  // namespace qv
