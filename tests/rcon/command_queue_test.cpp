#include "rcon/command_queue.h"

#include <gmock/gmock.h>

namespace qv {
namespace {

using testing::ElementsAre;
using enum Priority;

struct CommandOrder : testing::Test {
    // Returns the command that was dropped, if any.
    std::string push(std::string command, Priority priority, std::uint64_t batch = 0,
                     std::uint64_t recipient = 0) {
        const auto dropped = queue.push(
            {std::move(command),
             {.priority = priority, .wait = false, .batch = batch, .recipient = recipient}});
        return dropped ? dropped->command : "";
    }
    std::vector<std::string> drain() {
        std::vector<std::string> commands;
        while (!queue.empty()) commands.push_back(queue.pop().command);
        return commands;
    }

    CommandQueue queue;
};

TEST_F(CommandOrder, follows_priority_then_submission) {
    push("greeting 1", announcement);
    push("setting", normal);
    push("greeting 2", announcement);
    push("reply", interactive);
    push("kick", penalty);
    EXPECT_THAT(drain(), ElementsAre("kick", "reply", "setting", "greeting 1", "greeting 2"));
}

TEST_F(CommandOrder, is_kept_within_a_batch) {
    push("greeting", announcement, 1);
    push("reason", announcement, 2);
    push("kick", penalty, 2);
    push("afterword", announcement, 2);
    EXPECT_THAT(drain(), ElementsAre("reason", "kick", "greeting", "afterword"));
}

TEST_F(CommandOrder, lets_a_poll_yield_without_starving_it) {
    push("status", poll);
    for (const char* kick : {"1", "2", "3", "4", "5"}) push(kick, penalty);
    EXPECT_THAT(drain(), ElementsAre("1", "2", "3", "4", "status", "5"));
}

TEST_F(CommandOrder, drops_announcements_first_and_never_a_penalty_or_an_awaited_command) {
    queue.push({"map setting", {.priority = normal, .wait = true}});
    push("reply", interactive);
    push("old greeting", announcement);
    push("reason", announcement, 1);
    for (std::size_t size = 4; size < CommandQueue::capacity; ++size) {
        ASSERT_EQ(push("kick", penalty, 1), "");
    }
    EXPECT_EQ(push("new greeting", announcement), "old greeting");
    EXPECT_EQ(push("kick", penalty), "new greeting");
    EXPECT_EQ(push("late greeting", announcement), "late greeting");
    EXPECT_EQ(push("kick", penalty), "reply");
    EXPECT_EQ(push("kick", penalty), "");
    EXPECT_EQ(drain().size(), CommandQueue::capacity + 1);
}

TEST_F(CommandOrder, removes_the_messages_of_a_kicked_player_except_the_reasons) {
    push("his greeting", announcement, 1, 7);
    push("other greeting", announcement, 2, 8);
    push("first reason", announcement, 3, 7);
    push("first kick", penalty, 3);
    push("second reason", announcement, 4, 7);
    EXPECT_EQ(queue.remove_messages(7, 4).size(), 1u);
    EXPECT_THAT(drain(),
                ElementsAre("first reason", "first kick", "other greeting", "second reason"));
}

}  // namespace
}  // namespace qv
