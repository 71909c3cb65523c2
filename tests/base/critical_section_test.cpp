#include "base/critical_section.h"

#include <gtest/gtest.h>

#include <atomic>
#include <optional>
#include <thread>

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

}  // namespace
}  // namespace qv
