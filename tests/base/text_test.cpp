#include "base/text.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace qv {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

TEST(Text, trims_unicode_white_space) {
    EXPECT_EQ(trim("\u3000 \t\n bot \u00A0\u2003\u0085"), "bot");
    EXPECT_EQ(trim(" \u3000 "), "");
    EXPECT_EQ(trim("\xA0 x \xA0"), "\xA0 x \xA0") << "a stray byte is no white space";
    EXPECT_EQ(trim("\u200Bx"), "\u200Bx") << "nor is what has no width";
}

TEST(Text, lower_cases_unicode) {
    EXPECT_EQ(lower("AZaz[@`{09"), "azaz[@`{09");
    EXPECT_EQ(lower("\u00C4\u0416\u1E9E \xFF Q"), "\u00E4\u0436\u00DF \xFF q");
    EXPECT_EQ(lower("\u0130"), "i\u0307");
    // Sigma has a form of its own at the end of a word.
    EXPECT_EQ(lower("\u039F\u03A3, \u03A3\u039F\u03A3\u0391 \u03A3"),
              "\u03BF\u03C2, \u03C3\u03BF\u03C3\u03B1 \u03C3");
    EXPECT_TRUE(contains_ignoring_case("^1\u0416UK", "\u0436u"));
    EXPECT_FALSE(contains_ignoring_case("abc", "abcd"));
}

TEST(Text, repairs_each_invalid_sequence_once) {
    struct Case {
        std::string_view text;
        std::string_view repaired;
    };
    for (const Case& c : {
             Case{"a\u00E4\u20AC\U0001F600", "a\u00E4\u20AC\U0001F600"},
             Case{"\xFF\xFF", "\uFFFD\uFFFD"},
             Case{"\xE2\x82", "\uFFFD"},                            // cut off
             Case{"\xF0\x9F\x98x", "\uFFFDx"},                      // cut off, text follows
             Case{"\xC0\xAF", "\uFFFD\uFFFD"},                      // overlong
             Case{"\xE0\x80\x80", "\uFFFD\uFFFD\uFFFD"},            // overlong
             Case{"\xED\xA0\x80", "\uFFFD\uFFFD\uFFFD"},            // surrogate
             Case{"\xF4\x90\x80\x80", "\uFFFD\uFFFD\uFFFD\uFFFD"},  // past U+10FFFF
         }) {
        EXPECT_EQ(repair_utf8(c.text), c.repaired);
        EXPECT_EQ(is_utf8(c.text), c.text == c.repaired);
    }
}

TEST(Text, splits_texts_apart) {
    EXPECT_THAT(split("a,,b,", ','), ElementsAre("a", "", "b", ""));
    EXPECT_THAT(split("", ','), ElementsAre(""));
    EXPECT_THAT(lines("a\r\n\nb\r\r"), ElementsAre("a", "", "b\r"));
    EXPECT_THAT(lines("a\n"), ElementsAre("a"));
    EXPECT_THAT(lines("\n"), ElementsAre(""));
    EXPECT_THAT(lines(""), IsEmpty());
    EXPECT_THAT(words(" kick\t\u3000 the  b\xFFt\n"), ElementsAre("kick", "the", "b\xFFt"));
    EXPECT_THAT(words(" "), IsEmpty());
}

TEST(Text, keeps_texts_on_one_line) {
    EXPECT_EQ(one_line("say\n\"quit\"\r\x1B[0m\u0085\u2028\u00E4"), "say \"quit\"  [0m  \u00E4");
}

TEST(Text, replaces_from_left_to_right) {
    EXPECT_EQ(replace_all("aaa", "aa", "b"), "ba");
    EXPECT_EQ(replace_all("a.b", ".", ".."), "a..b");
    EXPECT_EQ(replace_all("ab", "", "x"), "ab");
}

TEST(Text, reads_whole_numbers_only) {
    EXPECT_EQ(parse_number<int>("+7"), 7);
    EXPECT_EQ(parse_number<int>("-7"), -7);
    EXPECT_EQ(parse_number<std::uint16_t>("65535"), 65535);
    for (const char* text : {"", "+", "-", "+-7", "++7", "7 ", " 7", "0x7", "7.0", "2147483648"}) {
        EXPECT_FALSE(parse_number<int>(text)) << text;
    }
    EXPECT_FALSE(parse_number<std::uint16_t>("65536"));
    EXPECT_FALSE(parse_number<std::uint16_t>("-1"));
}

}  // namespace
}  // namespace qv
