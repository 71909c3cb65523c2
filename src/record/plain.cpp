#include "record/plain.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>

#include <fmt/format.h>

#include "base/text.h"

namespace qv::record {
namespace {

template <class F>
std::string shortest(F number) {
    if (!std::isfinite(number)) return {};
    // Within the range of exact integers, an exponent would only be harder to read.
    constexpr F largest_plain = 2 / std::numeric_limits<F>::epsilon();
    const F size = std::fabs(number);
    const bool is_plain = size == 0 || (size >= F(1e-5) && size <= largest_plain);
    std::array<char, 32> buffer;
    const auto end =
        std::to_chars(buffer.begin(), buffer.end(), number,
                      is_plain ? std::chars_format::fixed : std::chars_format::scientific)
            .ptr;
    std::string text(buffer.begin(), end);
    if (text.find_first_of(".e") == std::string::npos) text += ".0";
    return text;
}

}  // namespace

std::string_view as_utf8(std::string_view text, std::string& repaired) {
    const bool ascii = std::ranges::all_of(text, [](char c) { return (c & 0x80) == 0; });
    if (ascii || is_utf8(text)) return text;
    repaired = repair_utf8(text);
    return repaired;
}

void append_quoted(std::string& out, std::string_view text) {
    std::string repaired;
    text = as_utf8(text, repaired);
    out += '"';
    std::size_t copied = 0;
    for (std::size_t i = 0; i < text.size(); ++i) {
        const auto c = static_cast<unsigned char>(text[i]);
        if (c >= 0x20 && c != '"' && c != '\\') continue;
        out.append(text, copied, i - copied);
        copied = i + 1;
        switch (c) {
            case '"':
                out += "\\\"";
                break;
            case '\\':
                out += "\\\\";
                break;
            case '\b':
                out += "\\b";
                break;
            case '\f':
                out += "\\f";
                break;
            case '\n':
                out += "\\n";
                break;
            case '\r':
                out += "\\r";
                break;
            case '\t':
                out += "\\t";
                break;
            default:
                out += fmt::format("\\u{:04x}", c);
        }
    }
    out.append(text, copied);
    out += '"';
}

std::string float_text(const void* place, std::size_t size) {
    return size == sizeof(float) ? shortest(load<float>(place)) : shortest(load<double>(place));
}

std::string plain_float_text(double number) {
    if (!std::isfinite(number)) return std::isnan(number) ? "NaN" : number < 0 ? "-inf" : "inf";

    std::array<char, 32> buffer;
    const auto end = std::to_chars(buffer.begin(), buffer.end(), std::fabs(number),
                                   std::chars_format::scientific)
                         .ptr;
    // Split d.ddde±xx into its digits and the position of the decimal point.
    const std::string_view text(buffer.begin(), end);
    const std::size_t e = text.find('e');
    int before_point = 0;
    std::from_chars(text.data() + e + (text[e + 1] == '+' ? 2 : 1), end, before_point);
    ++before_point;
    std::string digits(1, text[0]);
    if (e > 2) digits += text.substr(2, e - 2);

    if (before_point <= 0) {
        digits.insert(0, static_cast<std::size_t>(1 - before_point), '0');
        before_point = 1;
    }
    const auto point = static_cast<std::size_t>(before_point);
    if (digits.size() <= point) digits.append(point + 1 - digits.size(), '0');
    digits.insert(point, ".");
    return std::signbit(number) ? "-" + digits : digits;
}

}  // namespace qv::record
