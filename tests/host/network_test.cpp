#include <gmock/gmock.h>
#include <unistd.h>

#include "host/environment.h"
#include "host/ports.h"
#include "host/public_address.h"
#include "support/game_host.h"

namespace qv::host {
namespace {

using testing::Optional;
using testing::StartsWith;

TEST(GamePorts, a_bound_port_is_free_only_for_its_own_process) {
    const test::BoundUdpPort bound;
    const auto pid = static_cast<std::uint32_t>(getpid());
    const auto listeners = list_listeners();

    EXPECT_EQ(GamePorts(listeners, {}, "a", pid).conflict(bound.number), std::nullopt);
    EXPECT_THAT(GamePorts(listeners, {}, "a", pid + 1).conflict(bound.number),
                Optional(StartsWith(fmt::format("Port {} is already in use by", bound.number))));
    EXPECT_THAT(GamePorts({}, {}).conflict(bound.number),
                Optional(StartsWith(fmt::format("UDP port {} bind failed: ", bound.number))));
}

TEST(GamePorts, a_socket_is_owned_only_when_every_listed_process_matches) {
    EXPECT_TRUE((Listener{1, R"(*:1 users:(("a",pid=7,fd=3),("a",pid=7,fd=4)))"}.is_owned_by(7)));
    EXPECT_FALSE((Listener{1, R"(*:1 users:(("a",pid=7,fd=3),("b",pid=8,fd=3)))"}.is_owned_by(7)));
    EXPECT_FALSE((Listener{1, "*:1"}.is_owned_by(7)));
}

TEST(GamePorts, skips_the_ports_of_other_instances) {
    const std::uint16_t port = test::BoundUdpPort().number;
    const std::vector<SiblingInstance> instances = {{"a", "/a", port}, {"b", "/b", port + 1}};
    EXPECT_EQ(GamePorts({}, instances, "a").pick(port), port);
    EXPECT_THAT(GamePorts({}, instances, "c").pick(port),
                Optional(testing::AllOf(testing::Ge(port + 2), testing::Le(port + 50))));
}

TEST(GamePorts, falls_back_to_the_game_range_and_can_run_out) {
    const auto in_range = testing::AllOf(testing::Ge(first_game_port), testing::Le(last_game_port));
    EXPECT_THAT(GamePorts({}, {}).pick(0), Optional(in_range));
    EXPECT_THAT(GamePorts({{65535, "taken"}}, {}).pick(65535), Optional(in_range));

    std::vector<Listener> all;
    for (auto port = first_game_port; port <= last_game_port; ++port) all.push_back({port, ""});
    EXPECT_EQ(GamePorts(all, {}).pick(first_game_port), std::nullopt);
}

TEST(PublicAddress, excludes_the_special_ranges) {
    for (const char* text : {"203.0.113.7", "100.128.0.1", "172.32.0.1", "2001:db8::1"}) {
        EXPECT_TRUE(is_public_address(text)) << text;
    }
    for (const char* text :
         {"0.0.0.0", "127.1.2.3", "10.0.0.5", "100.64.0.1", "172.31.255.255", "192.168.1.1",
          "169.254.0.1", "239.0.0.1", "::", "::1", "fe80::1", "fd00::1", "1.2.3", "<html>"}) {
        EXPECT_FALSE(is_public_address(text)) << text;
    }
    EXPECT_TRUE(is_routable_ipv4("192.168.1.10"));
    EXPECT_TRUE(is_local_address("127.0.0.1"));
    EXPECT_FALSE(is_local_address("203.0.113.7"));
}

TEST(PublicAddress, takes_the_first_acceptable_answer) {
    const test::StaticServer echo({{"/private", "10.0.0.5"}, {"/public", "  203.0.113.7\n"}});
    std::vector<std::string> services = {"http://127.0.0.1:1/", echo.url("/missing"),
                                         echo.url("/private")};
    EXPECT_FALSE(find_public_address("", services, is_public_address, {}));
    services.push_back(echo.url("/public"));
    EXPECT_EQ(find_public_address(" 0.0.0.0", services, is_public_address, {}).value().address,
              "203.0.113.7");
}

TEST(Environment, has_its_first_mirror_on_the_update_server) {
    for (const char* url : {"http://example.org:81/api/updates", "http://a:b@example.org:81"}) {
        EXPECT_EQ(Environment::standard(url).mirrors.front().url,
                  "http://example.org:81/q3ut4/UrbanTerror434_full.zip");
    }
}

}  // namespace
}  // namespace qv::host
