#include "base/text.h"

#include <fmt/format.h>
#include <utf8proc.h>

#include <algorithm>
#include <array>

namespace qv {
namespace {

constexpr std::string_view replacement = "\xEF\xBF\xBD";  // U+FFFD

// `text` must not be empty.
Character last_character(std::string_view text) {
    std::size_t start = text.size() - 1;
    while (start > 0 && text.size() - start < 4 && (text[start] & 0xC0) == 0x80) --start;
    const Character last = first_character(text.substr(start));
    if (last.valid && start + last.length == text.size()) return last;
    return {U'\uFFFD', 1, false};
}

bool is_ascii(std::string_view text) {
    return std::ranges::all_of(text, [](char c) { return static_cast<signed char>(c) >= 0; });
}

char ascii_lower(char c) {
    return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c;
}

bool is_space(const Character& character) {
    const char32_t c = character.code;
    return (c >= 0x09 && c <= 0x0D) || c == 0x20 || c == 0x85 || c == 0xA0 || c == 0x1680 ||
           (c >= 0x2000 && c <= 0x200A) || c == 0x2028 || c == 0x2029 || c == 0x202F ||
           c == 0x205F || c == 0x3000;
}

enum class CaseClass { cased, ignored, other };

// Classifies a character for Unicode's final-sigma rule.
CaseClass case_class(const Character& character) {
    if (!character.valid) return CaseClass::other;
    switch (utf8proc_category(static_cast<utf8proc_int32_t>(character.code))) {
        case UTF8PROC_CATEGORY_LU:
        case UTF8PROC_CATEGORY_LL:
        case UTF8PROC_CATEGORY_LT:
            return CaseClass::cased;
        case UTF8PROC_CATEGORY_MN:
        case UTF8PROC_CATEGORY_ME:
        case UTF8PROC_CATEGORY_CF:
        case UTF8PROC_CATEGORY_LM:
        case UTF8PROC_CATEGORY_SK:
            return CaseClass::ignored;
        default:
            break;
    }
    constexpr std::u32string_view inside_words = U"'.:\u00B7\u2018\u2019\u2024\u2027";
    return inside_words.find(character.code) != inside_words.npos ? CaseClass::ignored
                                                                  : CaseClass::other;
}

// A capital sigma that follows a letter and precedes none lower-cases to the final form.
bool ends_word(std::string_view before, std::string_view after) {
    CaseClass kind = CaseClass::ignored;
    while (kind == CaseClass::ignored && !before.empty()) {
        const Character last = last_character(before);
        kind = case_class(last);
        before.remove_suffix(last.length);
    }
    if (kind != CaseClass::cased) return false;
    kind = CaseClass::ignored;
    while (kind == CaseClass::ignored && !after.empty()) {
        const Character first = first_character(after);
        kind = case_class(first);
        after.remove_prefix(first.length);
    }
    return kind != CaseClass::cased;
}

}  // namespace

Character first_character(std::string_view text) {
    const auto byte = [&](std::size_t i) { return static_cast<unsigned char>(text[i]); };
    const unsigned char lead = byte(0);
    if (lead < 0x80) return {lead, 1};
    if (lead < 0xC2 || lead > 0xF4) return {U'\uFFFD', 1, false};

    const std::size_t length = lead < 0xE0 ? 2 : lead < 0xF0 ? 3 : 4;
    // The second byte's range leaves out overlong forms, surrogates and what is past U+10FFFF.
    unsigned char low = lead == 0xE0 ? 0xA0 : lead == 0xF0 ? 0x90 : 0x80;
    unsigned char high = lead == 0xED ? 0x9F : lead == 0xF4 ? 0x8F : 0xBF;
    char32_t code = lead & (0x7F >> length);
    for (std::size_t i = 1; i < length; ++i) {
        if (i == text.size() || byte(i) < low || byte(i) > high) return {U'\uFFFD', i, false};
        code = code << 6 | (byte(i) & 0x3F);
        low = 0x80;
        high = 0xBF;
    }
    return {code, length};
}

void append_utf8(std::string& text, char32_t code) {
    std::array<utf8proc_uint8_t, 4> bytes;
    const auto length = utf8proc_encode_char(static_cast<utf8proc_int32_t>(code), bytes.data());
    text.append(reinterpret_cast<const char*>(bytes.data()), static_cast<std::size_t>(length));
}

std::string_view trim(std::string_view text) {
    while (!text.empty()) {
        const Character first = first_character(text);
        if (!is_space(first)) break;
        text.remove_prefix(first.length);
    }
    while (!text.empty()) {
        const Character last = last_character(text);
        if (!is_space(last)) break;
        text.remove_suffix(last.length);
    }
    return text;
}

std::string lower(std::string_view text) {
    std::string result;
    result.reserve(text.size());
    if (is_ascii(text)) {
        std::ranges::transform(text, std::back_inserter(result), ascii_lower);
        return result;
    }
    for (std::size_t at = 0; at < text.size();) {
        const Character character = first_character(text.substr(at));
        const std::size_t next = at + character.length;
        if (!character.valid) {
            result += text.substr(at, character.length);
        } else if (character.code == U'\u0130') {  // I with a dot keeps its dot as a mark
            result += "i\u0307";
        } else if (character.code == U'\u03A3' &&
                   ends_word(text.substr(0, at), text.substr(next))) {
            result += "\u03C2";
        } else {
            append_utf8(result, static_cast<char32_t>(utf8proc_tolower(
                                    static_cast<utf8proc_int32_t>(character.code))));
        }
        at = next;
    }
    return result;
}

std::string repair_utf8(std::string_view text) {
    std::string result;
    result.reserve(text.size());
    while (!text.empty()) {
        const Character first = first_character(text);
        result += first.valid ? text.substr(0, first.length) : replacement;
        text.remove_prefix(first.length);
    }
    return result;
}

bool is_utf8(std::string_view text) {
    while (!text.empty()) {
        const Character first = first_character(text);
        if (!first.valid) return false;
        text.remove_prefix(first.length);
    }
    return true;
}

std::string one_line(std::string_view text) {
    std::string result;
    result.reserve(text.size());
    while (!text.empty()) {
        const Character first = first_character(text);
        result += first.is_control() ? " " : text.substr(0, first.length);
        text.remove_prefix(first.length);
    }
    return result;
}

bool equal_ignoring_ascii_case(std::string_view a, std::string_view b) {
    return std::ranges::equal(a, b, {}, ascii_lower, ascii_lower);
}

bool contains_ignoring_case(std::string_view text, std::string_view part) {
    return lower(text).find(lower(part)) != std::string::npos;
}

std::vector<std::string_view> split(std::string_view text, char separator) {
    std::vector<std::string_view> parts;
    for (;;) {
        const std::size_t end = text.find(separator);
        parts.push_back(text.substr(0, end));
        if (end == text.npos) return parts;
        text.remove_prefix(end + 1);
    }
}

std::vector<std::string_view> lines(std::string_view text) {
    std::vector<std::string_view> lines = split(text, '\n');
    if (lines.back().empty()) lines.pop_back();
    for (std::string_view& line : lines) {
        if (line.ends_with('\r')) line.remove_suffix(1);
    }
    return lines;
}

std::vector<std::string_view> words(std::string_view text) {
    std::vector<std::string_view> words;
    for (text = trim(text); !text.empty(); text = trim(text)) {
        std::size_t end = 0;
        while (end < text.size()) {
            const Character next = first_character(text.substr(end));
            if (is_space(next)) break;
            end += next.length;
        }
        words.push_back(text.substr(0, end));
        text.remove_prefix(end);
    }
    return words;
}

std::string join(const std::vector<std::string>& parts, std::string_view separator) {
    return fmt::format("{}", fmt::join(parts, separator));
}

std::string replace_all(std::string_view text, std::string_view from, std::string_view to) {
    std::string result;
    for (;;) {
        const std::size_t at = from.empty() ? text.npos : text.find(from);
        result += text.substr(0, at);
        if (at == text.npos) return result;
        result += to;
        text.remove_prefix(at + from.size());
    }
}

std::string percent_decode(std::string_view text) {
    std::string decoded;
    for (std::size_t i = 0; i < text.size(); ++i) {
        unsigned char byte = 0;
        const std::string_view digits = text.substr(i + 1, 2);
        if (text[i] == '%' && digits.size() == 2 &&
            std::from_chars(digits.begin(), digits.end(), byte, 16).ptr == digits.end()) {
            decoded += static_cast<char>(byte);
            i += 2;
        } else {
            decoded += text[i];
        }
    }
    return decoded;
}

}  // namespace qv
