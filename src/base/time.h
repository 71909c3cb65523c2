#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace qv {

// A UTC instant with nanosecond precision, from the year 1678 to 2261. Measure durations with
// std::chrono::steady_clock instead.
using Time = std::chrono::system_clock::time_point;

Time now();
// Now plus `wait`, saturating at the clock's maximum.
std::chrono::steady_clock::time_point deadline_after(std::chrono::nanoseconds wait);

std::int64_t unix_seconds(Time time);  // whole seconds, rounded down
Time from_unix_seconds(std::int64_t seconds);

// "2025-01-31T18:04:05Z", with a fraction of 3, 6 or 9 digits only when there is one.
std::string rfc3339(Time time);
// The same with "+00:00" in place of Z, as some stored columns hold it.
std::string rfc3339_offset(Time time);
// "2025-01-31 18:04:05", the form of most stored times; fractions are dropped.
std::string sql_time(Time time);

// Parses an RFC 3339 timestamp with Z or a numeric offset. On failure it returns nullopt and sets
// `error`, if given, to one of the messages that peers expect:
// - "premature end of input", "input contains invalid characters", "trailing input";
// - "input is out of range": a month 13, a 30 February, a year outside Time's range;
// - "no possible date and time matching input": a second 60 that is not a leap second.
std::optional<Time> parse_rfc3339(std::string_view text, std::string* error = nullptr);
// Parses exactly the format of sql_time().
std::optional<Time> parse_sql_time(std::string_view text);

}  // namespace qv
