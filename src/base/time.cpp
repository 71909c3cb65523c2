#include "base/time.h"

#include <fmt/format.h>

#include "base/ascii.h"

namespace qv {
namespace {

using namespace std::chrono;

// The UTC date and time of day of an instant.
struct CivilTime {
    explicit CivilTime(Time time)
        : day(floor<days>(time)), date(day), clock(floor<nanoseconds>(time - day)) {}

    sys_days day;
    year_month_day date;
    hh_mm_ss<nanoseconds> clock;
};

std::string format_date_time(Time time, const char* form) {
    const CivilTime parts(time);
    return fmt::format(fmt::runtime(form), static_cast<int>(parts.date.year()),
                       static_cast<unsigned>(parts.date.month()),
                       static_cast<unsigned>(parts.date.day()), parts.clock.hours().count(),
                       parts.clock.minutes().count(), parts.clock.seconds().count());
}

// The fewest of 0, 3, 6 and 9 digits that show the whole fraction.
std::string fraction(Time time) {
    const auto nanos = duration_cast<nanoseconds>(time - floor<seconds>(time)).count();
    if (nanos == 0) return {};
    if (nanos % 1'000'000 == 0) return fmt::format(".{:03}", nanos / 1'000'000);
    if (nanos % 1'000 == 0) return fmt::format(".{:06}", nanos / 1'000);
    return fmt::format(".{:09}", nanos);
}

// Parses fixed-format fields from left to right. The first error is kept, and values read after it
// are meaningless.
class Reader {
public:
    explicit Reader(std::string_view text) : rest_(text) {}

    char one_of(std::string_view choices) {
        if (rest_.empty()) return fail("premature end of input");
        const char found = rest_.front();
        if (choices.find(found) == choices.npos) return fail("input contains invalid characters");
        rest_.remove_prefix(1);
        return found;
    }

    int number(int digits, int lowest, int highest) {
        int number = 0;
        for (; digits > 0; --digits) number = number * 10 + (one_of("0123456789") - '0');
        if (number < lowest || number > highest) fail("input is out of range");
        return number;
    }

    bool at_digit() const { return !rest_.empty() && is_ascii_digit(rest_[0]); }
    bool at(char character) const { return rest_.starts_with(character); }

    void end() {
        if (!rest_.empty()) fail("trailing input");
    }

    char fail(const char* error) {
        if (!error_) error_ = error;
        rest_ = {};
        return '0';
    }
    const char* error() const { return error_; }

private:
    std::string_view rest_;
    const char* error_ = nullptr;
};

struct DateTime {
    sys_seconds time;
    bool leap_second;  // second 60, which `time` holds as the second after it
};

DateTime read_date_time(Reader& reader, std::string_view separators) {
    const year year{reader.number(4, 0, 9999)};
    reader.one_of("-");
    const month month(reader.number(2, 1, 12));
    reader.one_of("-");
    const day day(reader.number(2, 1, 31));
    const year_month_day date = year / month / day;
    if (!date.ok()) reader.fail("input is out of range");
    reader.one_of(separators);
    const hours hour{reader.number(2, 0, 23)};
    reader.one_of(":");
    const minutes minute{reader.number(2, 0, 59)};
    reader.one_of(":");
    const seconds second{reader.number(2, 0, 60)};
    return {sys_days{date} + hour + minute + second, second.count() == 60};
}

// Digits beyond the ninth are dropped.
nanoseconds read_fraction(Reader& reader) {
    if (!reader.at('.')) return {};
    reader.one_of(".");
    std::int64_t nanos = 0;
    std::int64_t unit = 100'000'000;
    do {
        nanos += unit * reader.number(1, 0, 9);
        unit /= 10;
    } while (reader.at_digit());
    return nanoseconds{nanos};
}

minutes read_offset(Reader& reader) {
    const char sign = reader.one_of("ZzUu+-");
    if (sign == 'U' || sign == 'u') {
        reader.one_of("Tt");
        reader.one_of("Cc");
    }
    if (sign != '+' && sign != '-') return {};
    const hours hour{reader.number(2, 0, 23)};
    reader.one_of(":");
    const minutes offset = hour + minutes{reader.number(2, 0, 59)};
    return sign == '-' ? -offset : offset;
}

// The parsed instant, or nullopt if it is invalid.
std::optional<Time> instant(Reader& reader, DateTime parsed, nanoseconds fraction = {}) {
    if (parsed.leap_second && parsed.time != floor<days>(parsed.time)) {
        reader.fail("no possible date and time matching input");
    }
    if (parsed.time <= floor<seconds>(Time::min()) || parsed.time >= floor<seconds>(Time::max())) {
        reader.fail("input is out of range");
    }
    if (reader.error()) return std::nullopt;
    return Time(parsed.time) + fraction;
}

}  // namespace

Time now() {
    return system_clock::now();
}

steady_clock::time_point deadline_after(nanoseconds wait) {
    const steady_clock::time_point start = steady_clock::now();
    return wait < steady_clock::time_point::max() - start ? start + wait
                                                          : steady_clock::time_point::max();
}

std::int64_t unix_seconds(Time time) {
    return floor<seconds>(time).time_since_epoch().count();
}

Time from_unix_seconds(std::int64_t count) {
    return Time(seconds(count));
}

std::string rfc3339(Time time) {
    return format_date_time(time, "{:04}-{:02}-{:02}T{:02}:{:02}:{:02}") + fraction(time) + "Z";
}

std::string rfc3339_offset(Time time) {
    std::string text = rfc3339(time);
    text.pop_back();
    return text + "+00:00";
}

std::string sql_time(Time time) {
    return format_date_time(time, "{:04}-{:02}-{:02} {:02}:{:02}:{:02}");
}

std::optional<Time> parse_rfc3339(std::string_view text, std::string* error) {
    Reader reader(text);
    DateTime parsed = read_date_time(reader, "Tt ");
    const nanoseconds fraction = read_fraction(reader);
    parsed.time -= read_offset(reader);
    reader.end();
    const std::optional<Time> time = instant(reader, parsed, fraction);
    if (!time && error) *error = reader.error();
    return time;
}

std::optional<Time> parse_sql_time(std::string_view text) {
    Reader reader(text);
    const DateTime parsed = read_date_time(reader, " ");
    reader.end();
    return instant(reader, parsed);
}

}  // namespace qv
