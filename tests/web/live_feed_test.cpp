#include "web/live_feed.h"

#include <gmock/gmock.h>

#include <limits>

#include "base/log.h"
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

Claims feed_account(std::int64_t id,
                    std::int64_t expires = std::numeric_limits<std::int64_t>::max()) {
    return {.sub = "ann", .user_id = id, .role = "viewer", .exp = expires};
}

TEST(LiveFeed, closes_the_oldest_connection_of_an_account_at_its_limit) {
    WebApp app;
    const log::Capture log;
    const auto other = std::make_shared<Browser>();
    app.live_feed.add(other, feed_account(2));
    std::vector<std::shared_ptr<Browser>> own;
    while (own.size() <= LiveFeed::connections_per_account) {
        EXPECT_EQ(log.text(), "");
        app.live_feed.add(own.emplace_back(std::make_shared<Browser>()), feed_account(1));
    }
    EXPECT_THAT(log.text(), testing::ContainsRegex("WARN.*Too many live feeds.*username=ann"));
    EXPECT_TRUE(other->open);
    for (const auto& browser : own) EXPECT_EQ(browser->open, browser != own.front());
}

TEST(LiveFeed, drops_closed_and_expired_connections) {
    WebApp app;
    auto gone = std::make_shared<Browser>();
    const std::weak_ptr<Browser> kept = gone;
    app.live_feed.add(gone, feed_account(1));
    gone->open = false;
    gone.reset();
    const auto expired = std::make_shared<Browser>();
    const auto present = std::make_shared<Browser>();
    app.live_feed.add(expired, feed_account(1, unix_seconds(now()) - 1));
    app.live_feed.add(present, feed_account(1));
    EXPECT_TRUE(kept.expired());

    app.live_feed.send(app.registry.make("EVT_GAME_WARMUP", Empty{}, {}, {}));
    ASSERT_TRUE(test::eventually([&] { return present->received > 0; }));
    EXPECT_FALSE(expired->open);
    EXPECT_EQ(expired->received, 0);
}

}  // namespace
}  // namespace qv::web
