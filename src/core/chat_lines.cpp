#include "core/chat_lines.h"

#include <cstddef>

#include "base/text.h"

namespace qv {
namespace {

constexpr std::size_t width = 120;

// The length of the first line: up to the last blank that fits, else up to a character boundary
// that is not inside a colour code.
std::size_t line_end(std::string_view text) {
    if (text.size() <= width) return text.size();
    const std::size_t blank = text.rfind(' ', width);
    if (blank != std::string_view::npos && blank > width / 2) return blank;
    std::size_t end = width;
    while (end > 1 && (text[end] & 0xC0) == 0x80) --end;
    if (text[end - 1] == '^') --end;
    return end;
}

std::string_view last_color(std::string_view line, std::string_view before) {
    const std::size_t caret = line.rfind('^');
    if (caret == std::string_view::npos || caret + 1 >= line.size()) return before;
    return line.substr(caret, 2);
}

void break_line(std::string_view text, std::vector<std::string>& lines) {
    std::string_view color;
    while (!text.empty()) {
        const std::string_view line = text.substr(0, line_end(text));
        lines.push_back(std::string(line.starts_with('^') ? "" : color) + std::string(line));
        color = last_color(line, color);
        text.remove_prefix(line.size());
        while (text.starts_with(' ')) text.remove_prefix(1);
    }
}

}  // namespace

std::vector<std::string> chat_lines(std::string_view text) {
    std::vector<std::string> result;
    for (const std::string_view line : lines(text)) break_line(line, result);
    return result;
}

std::string without_quotes(std::string_view text) {
    return replace_all(text, "\"", "'");
}

}  // namespace qv
