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
using testing::HasSubstr;

// The whole web server, on a free port of this machine.
class Server : public testing::Test {
protected:
    Server() {
        app.config.web.bind_address = "127.0.0.1";
        app.config.web.port = 0;
        app.config.web.jwt_secret = "test secret";  // as the application's
        app.config.web.admin_password = "chosen";
        thread = std::jthread([this](const std::stop_token& stop) {
            start_server({.config = app.config,
                          .config_path = app.directory / "quorvane.toml",
                          .storage = *app.storage,
                          .live_events = app.events,
                          .bot = &app.bot},
                         stop);
        });
    }

    void SetUp() override {
        const std::string_view label = "port=";
        ASSERT_TRUE(test::eventually([&] { return log.text().find(label) != std::string::npos; }));
        const std::string text = log.text();
        const auto digits = std::string_view(text).substr(text.find(label) + label.size());
        port = *parse_number<std::uint16_t>(digits.substr(0, digits.find_first_of(" \n")));
    }

    std::string url(const std::string& path) const {
        return fmt::format("http://127.0.0.1:{}{}", port, path);
    }
    std::string feed_path() { return "/ws?token=" + app.as("viewer").authorization.substr(7); }

    void send(std::string_view key, EventData data, std::optional<std::int64_t> client = {},
              std::optional<std::int64_t> target = {}) {
        Event event = app.registry.make(key, std::move(data), client, target);
        event.time = 1'750'000'000;
        app.events.send(event);
    }

    log::Capture log;
    WebApp app;
    std::uint16_t port = 0;
    std::jthread thread;
};

TEST_F(Server, serves_sign_in_api_and_interface) {
    const net::HttpResponse sign_in = net::HttpClient().post(
        url("/api/v1/auth/login"), R"({"username": "admin", "password": "chosen"})");
    ASSERT_EQ(sign_in.status, 200) << sign_in.body;
    const std::string token = Json::parse(sign_in.body)["token"];
    const net::HttpClient browser({.headers = {"Authorization: Bearer " + token}});
    const Json commands = Json::parse(browser.get(url("/api/v1/commands")).body)["commands"];
    EXPECT_EQ(commands.size(), 80U);
    EXPECT_EQ(commands[13], Json({{"name", "kick"},
                                  {"syntax", "!kick <player> [reason]"},
                                  {"description", "Kick a player"},
                                  {"level", "Mod"},
                                  {"plugin", "admin"}}));
    EXPECT_THAT(browser.get(url("/any/page")).body, HasSubstr("<title>"));
}

TEST_F(Server, sends_every_browser_every_event) {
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

TEST(StartServer, throws_when_its_port_is_taken) {
    const net::HttpServer other({.name = "test", .address = "127.0.0.1:0"},
                                [](const net::Request&) { return Response::text(200, ""); });
    WebApp app;
    app.config.web.bind_address = "127.0.0.1";
    app.config.web.port = other.port();
    app.config.web.admin_password = "chosen";
    EXPECT_THROW(start_server({.config = app.config,
                               .config_path = "",
                               .storage = *app.storage,
                               .live_events = app.events,
                               .bot = nullptr},
                              {}),
                 Error);
}

}  // namespace
}  // namespace qv::web
