#include "core/colors.h"

#include <cstddef>

#include "base/ascii.h"

namespace qv {
namespace {

// The length in bytes of the UTF-8 character at `begin`.
std::size_t character_length(std::string_view text, std::size_t begin) {
    std::size_t end = begin + 1;
    while (end < text.size() && (text[end] & 0xC0) == 0x80) ++end;
    return end - begin;
}

}  // namespace

std::string strip_colors(std::string_view text) {
    std::string plain;
    for (std::size_t i = 0; i < text.size();) {
        if (text[i] != '^') {
            plain += text[i++];
        } else if (++i < text.size()) {
            i += character_length(text, i);
        }
    }
    return plain;
}

std::string strip_color_codes(std::string_view text) {
    std::string plain;
    for (std::size_t i = 0; i < text.size(); ++i) {
        if (text[i] == '^' && i + 1 < text.size() && is_ascii_alphanumeric(text[i + 1])) {
            ++i;
        } else {
            plain += text[i];
        }
    }
    return plain;
}

}  // namespace qv
