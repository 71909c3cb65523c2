#include "base/thread.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <pthread.h>

#include <atomic>

#include "base/background_tasks.h"
#include "base/error.h"
#include "base/log.h"
#include "support/no_new_threads.h"

namespace qv {
namespace {

TEST(Thread, is_named_and_stops_on_destruction) {
    std::string name(16, '\0');
    std::atomic<bool> cut_short = false;
    {
        const std::jthread thread = start_thread("event-handler-of-bot", [&](std::stop_token stop) {
            pthread_getname_np(pthread_self(), name.data(), name.size());
            cut_short = !sleep_for(std::chrono::nanoseconds::max(), stop);
        });
    }
    EXPECT_STREQ(name.c_str(), "event-handler-o");
    EXPECT_TRUE(cut_short);
}

TEST(Thread, logs_an_uncaught_exception) {
    const log::Capture capture;
    start_thread("poller", [](std::stop_token) { throw Error("no answer"); }).join();
    EXPECT_THAT(capture.text(), testing::HasSubstr("thread=poller error=\"no answer\""));
}

TEST(Thread, sleeps_the_full_duration_without_a_stop) {
    const auto started = std::chrono::steady_clock::now();
    EXPECT_TRUE(sleep_for(std::chrono::milliseconds(30), std::stop_token()));
    EXPECT_GE(std::chrono::steady_clock::now() - started, std::chrono::milliseconds(30));
}

TEST(BackgroundTasks, a_task_without_a_thread_does_not_count_as_running) {
    BackgroundTasks tasks;
    {
        const test::NoNewThreads limit;
        EXPECT_THROW(tasks.start("update", [](std::stop_token) {}), std::system_error);
    }
    EXPECT_FALSE(tasks.running());
}

}  // namespace
}  // namespace qv
