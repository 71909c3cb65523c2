#include "host/validation.h"

#include <gmock/gmock.h>

#include "base/error.h"

namespace qv::host {
namespace {

using namespace std::string_literals;
using testing::StrEq;
using testing::ThrowsMessage;

TEST(Slug, normalizes_to_a_valid_slug) {
    const std::pair<std::string, std::string> cases[] = {
        {"Foo_Bar", "Foo_Bar"},
        {"abc-", "abc-"},
        {"My Server #1", "my-server-1"},
        {"--Foo__bar--", "foo-bar"},
        {" a -_ b ", "a-b"},
        {"Ünïcode", "ncode"},
        {"..", "client"},
        {"../../etc", "etc"},
        {std::string(65, 'A'), std::string(64, 'a')},
        {std::string(63, 'a') + " b", std::string(63, 'a')},
    };
    for (const auto& [requested, slug] : cases) {
        EXPECT_EQ(normalize_slug(requested), slug);
        EXPECT_TRUE(is_valid_slug(slug)) << slug;
    }
    EXPECT_THAT([] { normalize_slug(" \t"); }, ThrowsMessage<Error>(StrEq("Slug cannot be empty")));
}

TEST(NetIp, is_empty_an_address_or_a_host_name) {
    for (const char* text : {"", " ", "0.0.0.0", " 10.0.0.5\n", "2001:db8::1", "game-1.example"}) {
        EXPECT_NO_THROW(validate_net_ip(text)) << text;
    }
    for (const std::string& text : {"1.2.3.4\nExecStartPre=+/bin/sh"s, "1.2.3.4 +set a b"s, "%h"s,
                                    "${HOME}"s, "a\\"s, "-a"s, "a..b"s, "::1\0\nx"s, ";"s}) {
        EXPECT_THROW(validate_net_ip(text), Error) << text;
    }
}

TEST(UnitPath, is_absolute_and_needs_no_quoting) {
    EXPECT_TRUE(is_valid_unit_path("/srv/urt/zürich-1.0"));
    for (const std::string& path :
         {""s, "srv/urt"s, "~/urt"s, "/a b"s, "/a "s, "/a\nUser=root"s, "/a\r"s, "/a\tb"s, "/a\"b"s,
          "/a'b"s, "/a\\"s, "/100%h"s, "/${HOME}"s, "/a\0b"s, "/a\xff"s}) {
        EXPECT_FALSE(is_valid_unit_path(path)) << path;
    }
}

TEST(ExtraArgs, reports_the_first_problem) {
    EXPECT_NO_THROW(validate_extra_args({"+set", "sv_hostname", "^1A%+,-./:=@_~"}));
    EXPECT_NO_THROW(validate_extra_args({std::string(1023, 'a')}));
    const std::pair<std::vector<std::string>, std::string> cases[] = {
        {{"+set", ""}, "extra arg #2 is empty"},
        {{"a\tb"}, "extra arg #1 contains non-printable or non-ASCII character"},
        {{"ü"}, "extra arg #1 contains non-printable or non-ASCII character"},
        {{"a b"}, "extra arg #1 contains a space — split on whitespace into separate tokens"},
        {{"a", "$b"}, "extra arg #2 contains disallowed character '$'"},
        {{std::string(1024, 'a')}, "extra args total length 1025 exceeds 1024 bytes"},
    };
    for (const auto& row : cases) {
        EXPECT_THAT([&] { validate_extra_args(row.first); },
                    ThrowsMessage<Error>(StrEq(row.second)));
    }
}

}  // namespace
}  // namespace qv::host
