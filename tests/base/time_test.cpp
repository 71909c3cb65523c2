#include "base/time.h"

#include <gtest/gtest.h>

namespace qv {
namespace {

TEST(Time, reads_and_writes_rfc3339) {
    struct Case {
        std::string_view text;
        std::string_view written;
    };
    for (const Case& c : {
             Case{"2025-01-31T18:04:05Z", "2025-01-31T18:04:05Z"},
             Case{"2025-01-31t18:04:05z", "2025-01-31T18:04:05Z"},
             Case{"2025-01-31T18:04:05+02:00", "2025-01-31T16:04:05Z"},
             Case{"2025-01-01T00:30:00+05:45", "2024-12-31T18:45:00Z"},
             Case{"2024-02-29T23:59:59.120Z", "2024-02-29T23:59:59.120Z"},
             Case{"2025-01-31T18:04:05.000001Z", "2025-01-31T18:04:05.000001Z"},
             Case{"2025-01-31T18:04:05.1234567891Z", "2025-01-31T18:04:05.123456789Z"},
             Case{"1969-12-31T23:59:59.5-00:00", "1969-12-31T23:59:59.500Z"},
             Case{"2016-12-31T18:59:60-05:00", "2017-01-01T00:00:00Z"},
             Case{"1700-01-01T00:00:00Z", "1700-01-01T00:00:00Z"},
         }) {
        const auto time = parse_rfc3339(c.text);
        ASSERT_TRUE(time) << c.text;
        EXPECT_EQ(rfc3339(*time), c.written);
    }
}

TEST(Time, reports_rfc3339_errors) {
    struct Case {
        std::string_view text;
        std::string_view error;
    };
    for (const Case& c : {
             Case{"", "premature end of input"},
             Case{"2025-01-31", "premature end of input"},
             Case{"2025-01-31T18:04:05", "premature end of input"},
             Case{"2025-01-31T18:04:05.", "premature end of input"},
             Case{"2025-01-31T18:04:05+02", "premature end of input"},
             Case{"tomorrow", "input contains invalid characters"},
             Case{"2025-1-31T18:04:05Z", "input contains invalid characters"},
             Case{"2025-01-31T18:04:05X", "input contains invalid characters"},
             Case{"2025-01-31T18:04:05Z ", "trailing input"},
             Case{"2025-13-31T18:04:05Z", "input is out of range"},
             Case{"2025-02-29T18:04:05Z", "input is out of range"},
             Case{"2025-01-31T24:00:00Z", "input is out of range"},
             Case{"2025-01-31T18:04:05+24:00", "input is out of range"},
             Case{"9999-12-31T23:59:59Z", "input is out of range"},
             Case{"0000-01-01T00:00:00Z", "input is out of range"},
             Case{"2025-01-31T18:04:60Z", "no possible date and time matching input"},
         }) {
        std::string error;
        EXPECT_FALSE(parse_rfc3339(c.text, &error)) << c.text;
        EXPECT_EQ(error, c.error) << c.text;
    }
}

TEST(Time, formats_times_for_database_columns) {
    const Time time = parse_rfc3339("1969-12-31T23:59:58.250Z").value();
    EXPECT_EQ(sql_time(time), "1969-12-31 23:59:58");
    EXPECT_EQ(rfc3339_offset(time), "1969-12-31T23:59:58.250+00:00");
    EXPECT_EQ(unix_seconds(time), -2);
    EXPECT_EQ(parse_sql_time("1969-12-31 23:59:58"), from_unix_seconds(-2));
    for (const char* text : {"1969-12-31T23:59:58", "1969-12-31 23:59", "1969-12-31 23:59:58Z"}) {
        EXPECT_FALSE(parse_sql_time(text)) << text;
    }
}

}  // namespace
}  // namespace qv
