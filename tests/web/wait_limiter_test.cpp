#include "web/wait_limiter.h"

#include <gmock/gmock.h>

#include <future>
#include <list>

#include "model/maps.h"
#include "support/eventually.h"
#include "web_app.h"

namespace qv::web {
namespace {

// A master with the server 1 on the hub 1. Neither is connected.
class WaitLimits : public testing::Test {
protected:
    using Kind = WaitLimiter::PeerKind;

    WaitLimits() {
        GameServer server;
        server.hub_id = app.storage->save_hub({});
        server.slug = "alpha";
        app.storage->save_server(server);
    }

    void occupy(WaitLimiter::Peer peer, std::size_t count) {
        for (std::size_t i = 0; i < count; ++i) {
            permits.emplace_back(app.state.waits, peer, WaitLimiter::for_commands);
        }
    }

    void occupy_others_up_to(std::size_t total) {
        while (permits.size() < total) occupy({Kind::Bot, 1000 + permits.size()}, 1);
    }

    // The status of a query that the bot answers if it gets it.
    int query(std::string_view role, Storage::Id id) {
        app.as(role);
        auto response = std::async(std::launch::async, [&] {
            return app.get(fmt::format("/api/v1/servers/{}/players", id));
        });
        test::eventually([&] {
            for (const auto& entry : app.master.bot_requests.take(id)) {
                app.master.bot_requests.answer(entry.id, sync::response::Ok{});
            }
            return response.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
        });
        return response.get().status;
    }

    // 404 when it is let through, since the bot is not connected.
    int kick() { return app.as("admin").post("/api/v1/servers/1/kick", R"({"cid": "3"})").status; }

    WebApp app{WebApp::Mode::Master};
    std::list<WaitLimiter::Permit> permits;
};

TEST_F(WaitLimits, a_request_counts_for_its_bot_while_it_waits) {
    occupy({Kind::Bot, 1}, WaitLimiter::for_users.per_peer - 1);
    app.as("viewer");
    auto last = std::async(std::launch::async, [&] { return app.get("/api/v1/servers/1/live"); });
    ASSERT_TRUE(test::eventually([&] { return app.master.bot_requests.queued(1) == 1; }));
    EXPECT_THAT(app.get("/api/v1/servers/1/live").body, testing::HasSubstr("Not sent"));

    app.master.bot_requests.answer(app.master.bot_requests.take(1).at(0).id, sync::response::Ok{});
    EXPECT_EQ(last.get().status, 200);
    EXPECT_EQ(query("viewer", 1), 200);
}

TEST_F(WaitLimits, administrators_and_commands_have_a_reserve) {
    occupy({Kind::Bot, 1}, WaitLimiter::for_users.per_peer);
    EXPECT_EQ(query("viewer", 1), 504);
    EXPECT_EQ(query("viewer", 2), 200);
    occupy_others_up_to(WaitLimiter::for_users.total);
    EXPECT_EQ(query("viewer", 2), 504);
    EXPECT_EQ(query("admin", 1), 200);
    occupy_others_up_to(WaitLimiter::for_admins.total);
    EXPECT_EQ(query("admin", 2), 504);
    EXPECT_EQ(kick(), 404);
    occupy_others_up_to(WaitLimiter::for_commands.total);
    EXPECT_EQ(kick(), 504);
}

TEST_F(WaitLimits, a_refused_request_has_the_status_of_a_timeout_and_changes_nothing) {
    occupy({Kind::Bot, 1}, WaitLimiter::for_admins.per_peer);
    occupy({Kind::Hub, 1}, WaitLimiter::for_admins.per_peer);
    for (const auto& [method, path, status] :
         {std::tuple("GET", "/servers/1/mapcycle", 504),
          std::tuple("POST", "/servers/1/maps/refresh", 502),
          std::tuple("POST", "/hubs/1/restart", 504), std::tuple("DELETE", "/servers/1", 504),
          std::tuple("DELETE", "/hubs/1", 504)}) {
        const Response response = app.as("admin").send(method, std::string("/api/v1") + path);
        EXPECT_EQ(response.status, status) << path;
        EXPECT_THAT(response.body, testing::HasSubstr("Not sent")) << path;
    }
    EXPECT_TRUE(app.storage->get_server(1));
    EXPECT_TRUE(app.storage->get_hub(1));
    EXPECT_FALSE(app.storage->get_server_map_scan(1));
}

TEST(RconWaitLimit, covers_the_routes_that_every_account_may_call) {
    WebApp app;
    std::list<WaitLimiter::Permit> permits;
    while (permits.size() < WaitLimiter::for_users.per_peer) {
        permits.emplace_back(app.state.waits,
                             WaitLimiter::Peer(WaitLimiter::PeerKind::GameServer, 0),
                             WaitLimiter::for_users);
    }
    for (const auto& [method, path] :
         {std::pair("GET", "cvar/g_gravity"), std::pair("GET", "mapcycle"),
          std::pair("POST", "maps/refresh"), std::pair("POST", "maps/missing")}) {
        const std::string target = std::string("/api/v1/server/") + path;
        EXPECT_EQ(app.as("viewer").send(method, target, R"({"maps": []})").status, 504) << path;
    }
    EXPECT_EQ(app.as("admin").get("/api/v1/server/cvar/g_gravity").status, 200);
}

}  // namespace
}  // namespace qv::web
