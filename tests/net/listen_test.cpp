#include "net/listen.h"

#include <gtest/gtest.h>

#include "base/error.h"
#include "net/http_server.h"

namespace qv::net {
namespace {

std::string error_of(const std::string& address) {
    try {
        bind_reuse(address);
        return "";
    } catch (const Error& error) {
        return error.what();
    }
}

TEST(BindReuse, accepts_addresses_but_not_host_names) {
    for (const char* const good : {"127.0.0.1:0", "0.0.0.0:0", "[::]:0"}) {
        EXPECT_EQ(error_of(good), "") << good;
    }
    for (const char* const bad :
         {"localhost:80", "127.0.0.1", "127.0.0.1:", "127.0.0.1:65536", "127.0.0.1:+80",
          "127.0.0.1:-1", "::1:80", "[127.0.0.1]:80", ""}) {
        EXPECT_EQ(error_of(bad), "invalid socket address syntax") << bad;
    }
    const HttpServer server({.name = "test", .address = "[::]:0"},
                            [](const Request&) { return Response(); });
    EXPECT_EQ(error_of(fmt::format("[::]:{}", server.port())),
              "Address already in use (os error 98)");

    // As that of a VPN which starts later.
    EXPECT_EQ(error_of("192.0.2.1:0"), "Cannot assign requested address (os error 99)");
    for (const char* const absent : {"192.0.2.1:0", "[2001:db8::1]:0"}) {
        EXPECT_NO_THROW(HttpServer({.name = "test", .address = absent},
                                   [](const Request&) { return Response(); }));
    }
}

TEST(AddressesOverlap, needs_the_same_port_and_a_shared_host) {
    const std::tuple<std::string, std::string, bool> cases[] = {
        {"127.0.0.1:80", "127.0.0.1:80", true}, {"127.0.0.1:80", "127.0.0.1:81", false},
        {"127.0.0.1:80", "0.0.0.0:80", true},   {"127.0.0.1:80", "127.0.0.2:80", false},
        {"127.0.0.1:80", "[::]:80", true},      {"127.0.0.1:80", "[::ffff:127.0.0.1]:80", true},
        {"[::1]:80", "[0::1]:80", true},        {"[::1]:80", "0.0.0.0:80", false},
        {"0.0.0.0:0", "0.0.0.0:0", false},      {"localhost:80", "0.0.0.0:80", false}};
    for (const auto& [a, b, expected] : cases) {
        EXPECT_EQ(addresses_overlap(a, b), expected) << a << " " << b;
        EXPECT_EQ(addresses_overlap(b, a), expected) << b << " " << a;
    }
}

TEST(AddressText, brackets_ipv6_hosts) {
    EXPECT_EQ(address_text("0.0.0.0", 2727), "0.0.0.0:2727");
    EXPECT_EQ(address_text("::", 2727), "[::]:2727");
    EXPECT_EQ(address_text("[::1]", 2727), "[::1]:2727");
}

}  // namespace
}  // namespace qv::net
