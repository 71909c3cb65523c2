#include "plugins/commands/durations.h"

#include <fmt/format.h>

#include <cstddef>
#include <iterator>
#include <limits>

#include "base/text.h"

namespace qv {

std::optional<std::uint32_t> read_minutes(std::string_view text) {
    struct Unit {
        char letter;
        std::uint64_t minutes;
    };
    std::uint64_t minutes_per_unit = 1;
    for (const Unit unit : {Unit{'m', 1}, {'h', 60}, {'d', 24 * 60}, {'w', 7 * 24 * 60}}) {
        if (!text.ends_with(unit.letter)) continue;
        minutes_per_unit = unit.minutes;
        text.remove_suffix(1);
        break;
    }
    const auto number = parse_number<std::uint32_t>(text);
    if (!number || *number == 0) return std::nullopt;
    const std::uint64_t minutes = *number * minutes_per_unit;
    if (minutes > std::numeric_limits<std::uint32_t>::max()) return std::nullopt;
    return static_cast<std::uint32_t>(minutes);
}

std::string duration_text(std::chrono::seconds duration) {
    struct Unit {
        char letter;
        std::int64_t seconds;
    };
    constexpr Unit units[] = {{'d', 86400}, {'h', 3600}, {'m', 60}, {'s', 1}};
    std::size_t largest = 0;
    while (largest + 1 < std::size(units) && duration.count() < units[largest].seconds) ++largest;
    const auto [letter, length] = units[largest];
    std::string text = fmt::format("{}{}", duration.count() / length, letter);
    if (largest + 1 == std::size(units)) return text;
    const auto [next_letter, next_length] = units[largest + 1];
    const std::int64_t rest = duration.count() % length / next_length;
    return rest == 0 ? text : fmt::format("{} {}{}", text, rest, next_letter);
}

std::string minute_text(Time time) {
    return sql_time(time).substr(0, 16) + " UTC";
}

}  // namespace qv
