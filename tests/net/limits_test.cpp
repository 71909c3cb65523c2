#include <gmock/gmock.h>

#include <atomic>
#include <future>
#include <latch>
#include <map>
#include <string>
#include <thread>
#include <vector>

#include "base/log.h"
#include "net/connection_limiter.h"
#include "net/loop.h"
#include "support/eventually.h"

namespace qv::net {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// Connections are named by address and number: "a1" and "a2" come from one address.
class Limiter : public testing::Test {
protected:
    void connect(std::initializer_list<std::string> names) {
        for (const std::string& name : names) {
            slots[name] = limiter->reserve();
            slots[name]->admit(name.substr(0, 1), [this, name] { evicted.push_back(name); });
        }
    }

    std::shared_ptr<ConnectionLimiter> limiter = std::make_shared<ConnectionLimiter>(
        ConnectionLimiter::Limits{.connections = 4, .handshakes = 2, .buffered_bytes = 100});
    std::map<std::string, std::unique_ptr<ConnectionLimiter::Slot>> slots;
    std::vector<std::string> evicted;
};

TEST_F(Limiter, evicts_the_oldest_waiting_connection_of_the_busiest_address) {
    connect({"b1", "a1", "a2", "a3"});
    slots["a1"]->set_busy();
    EXPECT_THAT(evicted, IsEmpty());
    connect({"c1"});
    EXPECT_THAT(evicted, ElementsAre("a2"));

    slots.erase("c1");
    connect({"d1"});
    EXPECT_THAT(evicted, ElementsAre("a2"));
}

TEST_F(Limiter, evicts_the_newcomer_when_all_others_are_busy) {
    connect({"a1", "a2", "a3", "a4"});
    for (const auto& [name, slot] : slots) slot->set_busy();
    connect({"b1"});
    EXPECT_THAT(evicted, ElementsAre("b1"));
}

TEST_F(Limiter, evicts_an_upload_of_the_address_that_buffers_most) {
    connect({"b1", "a1", "a2", "a3"});
    slots["b1"]->set_buffered_bytes(10);
    slots["a2"]->set_buffered_bytes(45);
    slots["a3"]->set_buffered_bytes(45);
    EXPECT_THAT(evicted, IsEmpty());
    slots["b1"]->set_buffered_bytes(50);
    EXPECT_THAT(evicted, ElementsAre("a2"));
}

TEST_F(Limiter, evicts_an_unfinished_handshake_of_the_address_that_has_most) {
    connect({"b1", "a1", "a2", "a3"});
    slots["a1"]->set_handshaking(true);
    slots["a1"]->set_handshaking(false);
    for (const std::string name : {"b1", "a2", "a3"}) slots[name]->set_handshaking(true);
    EXPECT_THAT(evicted, ElementsAre("a2"));

    slots["a2"]->set_evict([&] { evicted.emplace_back("successor"); });
    EXPECT_THAT(evicted, ElementsAre("a2", "successor"));
}

TEST_F(Limiter, stops_reserving_until_evicted_connections_are_closed) {
    std::vector<std::unique_ptr<ConnectionLimiter::Slot>> open;
    while (auto slot = limiter->reserve()) {
        slot->admit("a", [] {});
        open.push_back(std::move(slot));
        ASSERT_LT(open.size(), 100U);
    }
    open.erase(open.begin());
    EXPECT_TRUE(limiter->reserve());
}

TEST_F(Limiter, stops_reserving_until_a_burst_of_connections_is_admitted) {
    limiter = std::make_shared<ConnectionLimiter>(
        ConnectionLimiter::Limits{.connections = 1000, .handshakes = 2, .buffered_bytes = 100});
    std::vector<std::unique_ptr<ConnectionLimiter::Slot>> burst;
    while (auto slot = limiter->reserve()) burst.push_back(std::move(slot));
    EXPECT_LT(burst.size(), 100U);
    burst.front()->admit("a", [] {});
    for (int i = 0; i < 2; ++i) EXPECT_TRUE(limiter->reserve());
}

TEST(WorkerPool, runs_its_backlog_on_all_workers_after_it_was_full) {
    // A prime, so that the full pool is below its limit of active workers.
    constexpr int workers = 29;
    std::latch release(1);
    std::latch finish(1);
    std::atomic<int> started = 0;
    WorkerPool pool("test", workers);
    const auto submit = [&](std::latch& gate) {
        pool.submit([&started, &gate] {
            ++started;
            gate.wait();
        });
    };
    for (int i = 1; i <= workers; ++i) {
        submit(release);
        EXPECT_TRUE(test::eventually([&] { return started == i; }));
    }
    for (int i = 0; i < workers; ++i) submit(finish);
    release.count_down();
    EXPECT_TRUE(test::eventually([&] { return started == 2 * workers; })) << started;
    finish.count_down();
}

TEST(Loop, continues_after_a_handler_throws) {
    const log::Capture log;
    Loop loop;
    bool continued = false;
    asio::post(loop.context, [] { throw std::runtime_error("broken"); });
    asio::post(loop.context, [&] { continued = true; });
    loop.run();
    EXPECT_TRUE(continued);
    EXPECT_THAT(log.text(), testing::HasSubstr("error=broken"));
}

// The sweep may hold the last reference to a connection, whose destructor locks the loop.
TEST(Loop, sweeps_while_connections_are_being_destroyed) {
    struct Idle : Connection {
        explicit Idle(Loop& owner) : loop(owner) {}
        ~Idle() override { loop.remove(this); }
        void shut_down() override {}
        Loop& loop;
    };
    Loop loop;
    const std::jthread sweeper([&](const std::stop_token& stop) {
        while (!stop.stop_requested()) loop.close_overdue();
    });
    for (int i = 0; i < 50'000; ++i) loop.add(std::make_shared<Idle>(loop));
}

}  // namespace
}  // namespace qv::net
