#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/time.h"

namespace qv {

// Parses "90", "30m", "2h", "1d" or "1w" as minutes; nothing when the text is invalid, zero or too
// large.
std::optional<std::uint32_t> read_minutes(std::string_view text);

// The two largest units: "2d 3h", "5m 10s", "1h".
std::string duration_text(std::chrono::seconds duration);

// "2026-01-31 18:04 UTC".
std::string minute_text(Time time);

}  // namespace qv
