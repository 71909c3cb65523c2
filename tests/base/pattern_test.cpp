#include "base/pattern.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <chrono>
#include <thread>

#include "base/error.h"
#include "base/log.h"

namespace qv {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

TEST(Pattern, finds_texts_with_unicode_classes) {
    struct Case {
        std::string_view pattern;
        std::string_view text;
        bool found;
    };
    for (const Case& c : {
             Case{"^\\w+$", "\u0416\u00E4x", true},
             Case{"^\\d\\s\\d$", "1\u00A0\u0662", true},
             Case{"^.$", "\U0001F600", true},
             Case{"^[a-z]+$", "ok\n", false},
             Case{"", "", true},
             Case{"a", "", false},
             Case{"x", "x\xFF", false},
             Case{"^ut4_", "UT4_casa", false},
             Case{"a|b|", "xb", true},
             Case{"a|b|", "x", false},
             Case{"|a", "x", false},
             Case{"a||b", "x", false},
             Case{"(a|)", "x", false},
             Case{"x|", "a", false},
             Case{R"(\b(a|)\b)", "x", false},
             Case{R"(\b(a|)\b)", "x a", true},
             Case{".|", "a", true},
             Case{R"(a\\|)", "x", false},
             Case{R"(a\|)", "a|", true},
             Case{"a(b|)c", "ac", true},
             Case{R"(^(?!\[A\]|b))", "x", true},
             Case{R"(^(?!\[A\]|b))", "[A]x", false},
             Case{R"(\A(?!a)|b\z)", "x", true},
             Case{"(?=.*x)(?=.*(y|z))", "yx", true},
             Case{"a|^$", "", true},
             Case{R"(^(?!.*[a-z])|[^ -~])", "123", true},
             Case{"[^a-z]|", "x", false},
             Case{"(?i)|a", "x", false},
             Case{"^(a|b|)", "x", false},
             Case{"(a||b)$", "x", false},
             Case{R"((?<=^|\s)(a|))", "x", false},
             Case{R"(^(?!\|A\|))", "x", true},
             Case{R"((?<!a|b)\z)", "x", true},
         }) {
        EXPECT_EQ(Pattern(c.pattern).found_in(c.text), c.found) << c.pattern;
    }
    EXPECT_TRUE(Pattern("^\u0436A", Pattern::Case::ignored).found_in("\u0416a"));
}

TEST(Pattern, returns_capture_groups) {
    const Pattern pattern(R"(^(?P<slot>\d+)(?: (?<name>\w+))?( x)?)");
    const auto match = pattern.match("12 bob!");
    ASSERT_TRUE(match);
    EXPECT_THAT(*match, ElementsAre("12 bob", "12", "bob", ""));
    EXPECT_EQ(pattern.group("name"), 2u);
    EXPECT_THAT(pattern.match("7").value(), ElementsAre("7", "7", "", ""));
    EXPECT_FALSE(pattern.match("bob"));
    EXPECT_THROW(pattern.group("nmae"), Error);
}

TEST(Pattern, reports_why_a_pattern_is_invalid) {
    try {
        Pattern("(a");
        FAIL();
    } catch (const Error& error) {
        EXPECT_STREQ(error.what(), "missing closing parenthesis");
    }
}

TEST(Pattern, limits_catastrophic_backtracking) {
    const log::Capture capture;
    const auto started = std::chrono::steady_clock::now();
    EXPECT_FALSE(Pattern("^(a+)+$").found_in(std::string(50, 'a') + "!"));
    EXPECT_LT(std::chrono::steady_clock::now() - started, std::chrono::seconds(5));
    EXPECT_THAT(capture.text(),
                HasSubstr("WARN base: Pattern match exceeded its limit pattern=^(a+)+$"));
}

TEST(Pattern, is_thread_safe) {
    const Pattern pattern(R"((\w+)=(\d+))");
    std::vector<std::jthread> threads;
    for (int i = 0; i < 8; ++i) {
        threads.emplace_back([&pattern, i] {
            for (int n = 0; n < 500; ++n) {
                const std::string number = std::to_string(i * 1000 + n);
                const std::string text = "some key=" + number;
                EXPECT_EQ(pattern.match(text).value()[2], number);
            }
        });
    }
}

}  // namespace
}  // namespace qv
