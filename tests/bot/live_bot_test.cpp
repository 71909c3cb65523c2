#include "bot/live_bot.h"

#include <gmock/gmock.h>

#include <algorithm>

namespace qv {
namespace {

using namespace std::chrono_literals;
using test::LiveBot;

// The real pace with a shorter reply window, which halves the start-up.
constexpr RconTiming timing{.reply_window = 50ms, .silence_timeout = 2s};

TEST(LiveBot, loses_no_command_and_removes_the_right_players_in_a_busy_match) {
    LiveBot live(32, timing);
    const test::BusyMatchReport report = play_busy_match(live, 12s);
    EXPECT_THAT(report.problems, testing::IsEmpty());
    EXPECT_GT(report.kicks, 0);
    EXPECT_GT(report.bans, 0);
    EXPECT_GT(report.web_writes, 0);
}

TEST(LiveBot, sends_a_kick_ahead_of_the_replies_to_a_spamming_guest) {
    constexpr int spam_lines = 100;
    LiveBot live(3, timing);
    for (int i = 0; i < spam_lines; ++i) live.server.say(1, "!time");
    live.server.say(LiveBot::admin_slot, "!kick 2");
    ASSERT_TRUE(live.server.wait_for("clientkick 2"));
    const std::vector<std::string> sent = live.server.commands();
    const auto replies_before_kick =
        std::count_if(sent.begin(), std::ranges::find(sent, "clientkick 2"),
                      [](const std::string& command) { return command.starts_with("tell 1 "); });
    EXPECT_LT(replies_before_kick, spam_lines / 4);
}

}  // namespace
}  // namespace qv
