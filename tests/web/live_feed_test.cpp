#include "web/live_feed.h"

#include <gtest/gtest.h>

#include <limits>

#include "support/eventually.h"
#include "web_app.h"

namespace qv::web {
namespace {

class Browser : public net::WebSocket {
public:
    void send(std::shared_ptr<const std::string>) override { ++received; }
    bool send_for(std::shared_ptr<const std::string>, std::chrono::nanoseconds) override {
        ADD_FAILURE() << "the live feed must never wait for a browser";
        return false;
    }
    void set_receiver(std::unique_ptr<Receiver>) override {}
    void close() override { open = false; }
    bool confirm_delivery(std::chrono::nanoseconds) override { return is_open(); }
    bool is_open() const override { return open; }

    std::atomic<bool> open = true;
    std::atomic<int> received = 0;
};

TEST(LiveFeed, drops_closed_and_expired_connections) {
    constexpr auto never = std::numeric_limits<std::int64_t>::max();
    WebApp app;
    auto gone = std::make_shared<Browser>();
    const std::weak_ptr<Browser> kept = gone;
    app.live_feed.add(gone, never);
    gone->open = false;
    gone.reset();
    const auto expired = std::make_shared<Browser>();
    const auto present = std::make_shared<Browser>();
    app.live_feed.add(expired, unix_seconds(now()) - 1);
    app.live_feed.add(present, never);
    EXPECT_TRUE(kept.expired());

    app.events.send(app.registry.make("EVT_GAME_WARMUP", Empty{}, {}, {}));
    ASSERT_TRUE(test::eventually([&] { return present->received > 0; }));
    EXPECT_FALSE(expired->open);
    EXPECT_EQ(expired->received, 0);
}

}  // namespace
}  // namespace qv::web
