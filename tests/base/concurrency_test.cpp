// Queue, Latest and Guarded.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <memory>
#include <thread>

#include "base/guarded.h"
#include "base/latest.h"
#include "base/queue.h"

namespace qv {
namespace {

using namespace std::chrono_literals;
constexpr auto forever = std::chrono::nanoseconds::max();

TEST(Queue, drains_remaining_items_after_close) {
    Queue<std::unique_ptr<int>> queue(2);
    EXPECT_TRUE(queue.push(std::make_unique<int>(1)));
    EXPECT_TRUE(queue.try_push(std::make_unique<int>(2)));
    EXPECT_FALSE(queue.try_push(std::make_unique<int>(3))) << "full";
    queue.close();
    EXPECT_FALSE(queue.push(std::make_unique<int>(4)));
    EXPECT_EQ(**queue.pop(), 1);
    EXPECT_EQ(**queue.pop_for(forever), 2);
    EXPECT_FALSE(queue.pop());
    EXPECT_FALSE(queue.pop_for(forever));
}

TEST(Queue, delivers_each_item_once_with_a_small_capacity) {
    Queue<int> queue(3);
    std::atomic<long> sum = 0;
    std::atomic<int> count = 0;
    {
        std::vector<std::jthread> readers;
        for (int i = 0; i < 4; ++i) {
            readers.emplace_back([&] {
                while (const auto item = queue.pop()) {
                    sum += *item;
                    ++count;
                }
            });
        }
        {
            std::vector<std::jthread> writers;
            for (int i = 0; i < 4; ++i) {
                writers.emplace_back([&] {
                    for (int n = 1; n <= 1000; ++n) EXPECT_TRUE(queue.push(n));
                });
            }
        }
        queue.close();
    }
    EXPECT_EQ(count, 4000);
    EXPECT_EQ(sum, 4 * 500500);
}

TEST(Queue, close_wakes_waiting_threads) {
    Queue<int> full(1), empty(1);
    full.push(1);
    std::jthread writer([&] { EXPECT_FALSE(full.push(2)); });
    std::jthread reader([&] { EXPECT_FALSE(empty.pop_for(forever)); });
    EXPECT_FALSE(empty.pop_for(20ms)) << "gives up in time";
    full.close();
    empty.close();
}

TEST(Latest, returns_only_newer_versions) {
    Latest<std::string> latest("a");
    const std::uint64_t known = latest.get().version;
    EXPECT_FALSE(latest.newer_than(known, 10ms));
    std::jthread writer([&] {
        latest.set("b");
        latest.set("c");
    });
    std::uint64_t version = known;
    while (version < known + 2) version = latest.newer_than(version, forever).value().version;
    EXPECT_EQ(latest.get().value, "c");
}

TEST(Guarded, serializes_changes) {
    Guarded<std::pair<int, int>> pair(0, 0);
    {
        std::vector<std::jthread> threads;
        for (int i = 0; i < 4; ++i) {
            threads.emplace_back([&] {
                for (int n = 0; n < 1000; ++n) {
                    pair.change([](auto& value) {
                        ++value.first;
                        ++value.second;
                    });
                    const auto [first, second] = pair.get();
                    EXPECT_EQ(first, second);
                }
            });
        }
    }
    EXPECT_EQ(pair.read([](const auto& value) { return value.first; }), 4000);
}

}  // namespace
}  // namespace qv
