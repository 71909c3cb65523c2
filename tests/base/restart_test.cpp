#include "base/restart.h"

#include <gtest/gtest.h>

#include <csignal>
#include <cstdlib>

#include "base/interrupt.h"

namespace qv {
namespace {

TEST(Restart, ends_the_process_after_a_signal_to_stop) {
    constexpr const char* mark = "QV_TEST_HAS_RESTARTED";
    if (std::getenv(mark)) std::_Exit(1);
    const auto restart_after_signal = [] {
        setenv(mark, "1", 1);
        const Interrupt interrupt;
        std::raise(SIGTERM);
        restart_process();
    };
    EXPECT_EXIT(restart_after_signal(), testing::ExitedWithCode(0), "");
}

}  // namespace
}  // namespace qv
