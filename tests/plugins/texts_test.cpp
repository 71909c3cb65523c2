#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "core/chat_lines.h"
#include "core/colors.h"
#include "plugins/commands/durations.h"

namespace qv {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

TEST(Colors, are_removed_in_two_ways) {
    struct Case {
        const char* text;
        const char* without_colors;
        const char* without_codes;
    };
    for (const Case& c :
         {Case{"^1Bad^^7Name^", "Bad7Name", "Bad^Name^"}, Case{"^^1Bob", "1Bob", "^Bob"},
          Case{"^éa^ b", "ab", "^éa^ b"}, Case{"^1^2", "", ""}, Case{"plain", "plain", "plain"}}) {
        EXPECT_EQ(strip_colors(c.text), c.without_colors) << c.text;
        EXPECT_EQ(strip_color_codes(c.text), c.without_codes) << c.text;
    }
}

TEST(ChatLines, break_long_answers_without_losing_anything) {
    EXPECT_THAT(chat_lines(""), IsEmpty());
    EXPECT_THAT(chat_lines("one\n\ntwo"), ElementsAre("one", "two"));

    const std::string a(70, 'a'), b(70, 'b'), c(300, 'c');
    EXPECT_THAT(chat_lines("^7x ^3" + a + " " + b), ElementsAre("^7x ^3" + a, "^3" + b));

    std::string together;
    for (const std::string& line : chat_lines(c)) {
        EXPECT_LE(line.size(), 120u);
        together += line;
    }
    EXPECT_EQ(together, c);

    std::string umlauts = "x";
    for (int i = 0; i < 100; ++i) umlauts += "ü";
    EXPECT_EQ(chat_lines(umlauts).front().size(), 119u);  // never half a character
}

TEST(Durations, are_read_and_written) {
    EXPECT_EQ(read_minutes("90"), 90u);
    EXPECT_EQ(read_minutes("30m"), 30u);
    EXPECT_EQ(read_minutes("2h"), 120u);
    EXPECT_EQ(read_minutes("1d"), 1440u);
    EXPECT_EQ(read_minutes("1w"), 10080u);
    for (const char* text : {"", "h", "0", "0d", "-5", "1.5h", "spam", "5 m", "4294967295w"}) {
        EXPECT_EQ(read_minutes(text), std::nullopt) << text;
    }
    using namespace std::chrono_literals;
    EXPECT_EQ(duration_text(0s), "0s");
    EXPECT_EQ(duration_text(59s), "59s");
    EXPECT_EQ(duration_text(3600s), "1h");
    EXPECT_EQ(duration_text(3605s), "1h");
    EXPECT_EQ(duration_text(26h + 5min), "1d 2h");
}

}  // namespace
}  // namespace qv
