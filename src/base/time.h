#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace qv {

// A UTC instant, to the nanosecond; it reaches from the year 1678 to 2261. Durations are measured
// with std::chrono::steady_clock.
using Time = std::chrono::system_clock::time_point;

Time now();
// The moment at which a wait of that length ends; a wait too long for the clock has no end.
std::chrono::steady_clock::time_point deadline_after(std::chrono::nanoseconds wait);

std::int64_t unix_seconds(Time time);  // whole seconds, rounded down
Time from_unix_seconds(std::int64_t seconds);

// "2025-01-31T18:04:05Z", with a fraction of 3, 6 or 9 digits only when there is one.
std::string rfc3339(Time time);
// The same with "+00:00" in place of Z, as some stored columns hold it.
std::string rfc3339_offset(Time time);
// "2025-01-31 18:04:05", the form of most stored times; fractions are dropped.
std::string sql_time(Time time);
// "20250131180405".
std::string time_digits(Time time);

// Reads an RFC 3339 date and time with Z or a numeric offset. On failure the result is nothing and
// `error`, when given, gets one of the messages that peers know:
// - "premature end of input", "input contains invalid characters", "trailing input";
// - "input is out of range": a month 13, a 30 February, a year that Time does not reach;
// - "no possible date and time matching input": a second 60 where no leap second can be.
std::optional<Time> parse_rfc3339(std::string_view text, std::string* error = nullptr);
// Reads the form of sql_time() exactly.
std::optional<Time> parse_sql_time(std::string_view text);

}  // namespace qv
