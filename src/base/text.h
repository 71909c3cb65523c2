#pragma once

#include <charconv>
#include <concepts>
#include <cstddef>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace qv {

// One code point of a UTF-8 string. An invalid sequence decodes as U+FFFD, with `length` covering
// the bytes that it replaces.
struct Character {
    char32_t code;
    std::size_t length;  // in bytes
    bool valid = true;

    // True for line breaks too, those of Unicode included.
    bool is_control() const {
        return code < 0x20 || (code >= 0x7F && code < 0xA0) || code == 0x2028 || code == 0x2029;
    }
};
// `text` must not be empty.
Character first_character(std::string_view text);
void append_utf8(std::string& text, char32_t code);

// Without the Unicode white space at both ends.
std::string_view trim(std::string_view text);
// Full Unicode lower-casing.
std::string lower(std::string_view text);
// Every invalid UTF-8 sequence becomes U+FFFD.
std::string repair_utf8(std::string_view text);
bool is_utf8(std::string_view text);

// Replaces line breaks and other control characters with spaces, so that the text stays on one line
// of a game command or log.
std::string one_line(std::string_view text);

bool equal_ignoring_ascii_case(std::string_view a, std::string_view b);
bool contains_ignoring_case(std::string_view text, std::string_view part);

// The parts between the separators, empty ones included: one part more than there are separators.
std::vector<std::string_view> split(std::string_view text, char separator);
// The lines without their LF or CRLF. A final unterminated line counts if it is not empty.
std::vector<std::string_view> lines(std::string_view text);
// The words between runs of Unicode white space.
std::vector<std::string_view> words(std::string_view text);
std::string join(const std::vector<std::string>& parts, std::string_view separator);
std::string replace_all(std::string_view text, std::string_view from, std::string_view to);
// Decodes "%41" to "A". A "%" without two hexadecimal digits is kept as it is.
std::string percent_decode(std::string_view text);

// Parses the whole text as a decimal integer with an optional "+" or "-". Returns nullopt if it is
// malformed or out of range.
template <std::integral N>
std::optional<N> parse_number(std::string_view text) {
    if (text.starts_with('+')) {
        text.remove_prefix(1);
        if (text.starts_with('-')) return std::nullopt;
    }
    N number{};
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    if (error != std::errc{} || end != text.data() + text.size() || text.empty()) {
        return std::nullopt;
    }
    return number;
}

}  // namespace qv
