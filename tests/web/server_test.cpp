#include "web/server.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <thread>

#include "base/log.h"
#include "base/text.h"
#include "net/http_client.h"
#include "net/http_server.h"
#include "support/eventually.h"
#include "support/raw_client.h"
#include "web_app.h"

namespace qv::web {
namespace {

using namespace std::chrono_literals;
using testing::AllOf;
using testing::HasSubstr;

// The whole web server, on a free port of this machine.
class WebServer : public testing::Test {
protected:
    WebServer() {
        app.config.web.bind_address = "127.0.0.1";
        app.config.web.port = 0;
        app.config.web.jwt_secret = "test secret";  // as the application's
        app.config.web.admin_password = "chosen";
        server.emplace(Dependencies{.config = app.config,
                                    .config_path = app.directory / "quorvane.toml",
                                    .storage = *app.storage,
                                    .bot = &app.bot});
        port = server->port();
    }

    std::string url(const std::string& path) const {
        return fmt::format("http://127.0.0.1:{}{}", port, path);
    }
    std::string feed_path() { return "/ws?token=" + app.as("viewer").authorization.substr(7); }

    void send(std::string_view key, EventData data, std::optional<std::int64_t> client = {},
              std::optional<std::int64_t> target = {}) {
        Event event = app.registry.make(key, std::move(data), client, target);
        event.time = 1'750'000'000;
        server->send(event);
    }

    WebApp app;
    std::optional<Server> server;
    std::uint16_t port = 0;
};

TEST_F(WebServer, serves_sign_in_api_and_interface) {
    const net::HttpResponse sign_in = net::HttpClient().post(
        url("/api/v1/auth/login"), R"({"username": "admin", "password": "chosen"})");
    ASSERT_EQ(sign_in.status, 200) << sign_in.body;
    const std::string token = Json::parse(sign_in.body)["token"];
    const net::HttpClient browser({.headers = {"Authorization: Bearer " + token}});
    const Json commands = Json::parse(browser.get(url("/api/v1/commands")).body)["commands"];
    EXPECT_THAT(commands, testing::Contains(Json({{"name", "kick"},
                                                  {"syntax", "!kick <player> [reason]"},
                                                  {"description", "Kick a player"},
                                                  {"level", "Mod"},
                                                  {"plugin", "admin"}})));
    EXPECT_THAT(browser.get(url("/any/page")).body, HasSubstr("<title>"));
    EXPECT_THAT(browser.get(url("/licenses.txt")).body,
                AllOf(HasSubstr(" react =====\n\nMIT License"), HasSubstr(" libcli11-dev =====")));
}

TEST_F(WebServer, sends_every_browser_every_event) {
    app.clients.connect("3", Client("GUID", "Rico"));
    test::RawClient one(port);
    test::RawClient two(port);
    ASSERT_TRUE(one.upgrade(feed_path()));
    ASSERT_TRUE(two.upgrade(feed_path()));
    // The feed registers a connection shortly after the upgrade.
    const auto wait_until_subscribed = [&](test::RawClient& client) {
        for (int i = 0; i < 500 && !client.frame(20ms); ++i) send("EVT_GAME_WARMUP", Empty{});
        while (client.frame(300ms)) continue;
    };
    wait_until_subscribed(one);
    wait_until_subscribed(two);

    send("EVT_CLIENT_SAY", Text{"h\xe9llo"}, 3);
    send("EVT_CLIENT_KILL", Kill{"ut4_sr8", 100, "bullet", "head"}, 3, 4);
    send("EVT_GAME_MAP_CHANGE", MapChange{std::nullopt, "ut4_casa"});
    send("EVT_CLIENT_INFO_CHANGE", Text{R"([["password","secret"]])"}, 3);
    while (one.frame(0ms)) continue;
    EXPECT_EQ(
        two.frame(),
        "{\"client_id\":3,\"client_name\":\"Rico\",\"data\":\"h\uFFFDllo\",\"target_id\":null,"
        "\"target_name\":null,\"time\":1750000000,\"type\":\"EVT_CLIENT_SAY\"}");
    const Json kill = Json::parse(two.frame().value_or("null"));
    EXPECT_EQ(kill["target_id"], 4);
    EXPECT_EQ(kill["target_name"], nullptr);
    EXPECT_EQ(kill["data"]["weapon"], "ut4_sr8");
    EXPECT_EQ(Json::parse(two.frame().value_or("null"))["data"],
              Json({{"old_map", nullptr}, {"new_map", "ut4_casa"}}));
    EXPECT_EQ(Json::parse(two.frame().value_or("null"))["data"], nullptr);
}

TEST_F(WebServer, throws_when_its_port_is_taken) {
    app.config.web.port = port;
    EXPECT_THROW(Server({.config = app.config, .config_path = "", .storage = *app.storage}), Error);
}

}  // namespace
}  // namespace qv::web
