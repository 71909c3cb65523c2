#include "base/critical_section.h"

#include <gtest/gtest.h>

#include <atomic>
#include <future>
#include <optional>
#include <thread>

#include "support/eventually.h"

namespace qv {
namespace {

TEST(CriticalSections, are_waited_for_until_they_end_or_a_stop_is_requested) {
    std::optional<CriticalSection> section(std::in_place);
    std::atomic<bool> ended = false;
    std::jthread patient([&] {
        EXPECT_TRUE(wait_for_critical_sections({}));
        EXPECT_TRUE(ended);
    });
    std::jthread stopped(
        [](const std::stop_token& stop) { EXPECT_FALSE(wait_for_critical_sections(stop)); });
    stopped.request_stop();
    stopped.join();

    EXPECT_TRUE(wait_for_critical_sections({}));  // a thread does not wait for itself
    ended = true;
    section.reset();
}

TEST(CriticalSections, of_loops_go_on_while_an_exit_must_wait_for_another_one) {
    using enum CriticalSection::Priority;
    for (const auto priority : {AboveExit, BelowExit}) {
        std::optional<CriticalSection> earlier(std::in_place, priority);
        const std::jthread exit([] { EXPECT_TRUE(wait_for_critical_sections({})); });
        ASSERT_TRUE(test::eventually(is_exit_pending));
        const auto loop =
            std::async(std::launch::async, [] { const CriticalSection section(BelowExit); });
        EXPECT_EQ(loop.wait_for(std::chrono::seconds(5)), std::future_status::ready);
        earlier.reset();
    }
}

}  // namespace
}  // namespace qv
