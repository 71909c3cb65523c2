#include "core/typed_passwords.h"

#include "base/text.h"
#include "rcon/variables.h"

namespace qv {
namespace {

// Userinfo and server info are lists of key and value, each preceded by a backslash.
std::string with_masked_info_values(std::string line) {
    for (std::size_t key = line.find('\\'); key != line.npos;) {
        const std::size_t value = line.find('\\', key + 1);
        if (value == line.npos) break;
        if (holds_secret(std::string_view(line).substr(key + 1, value - key - 1))) {
            line.replace(value + 1, line.find('\\', value + 1) - value - 1, hidden);
        }
        key = line.find('\\', value + 1);
    }
    return line;
}

}  // namespace

std::optional<std::string> with_masked_password(std::string_view chat) {
    constexpr std::string_view prefix_characters = "!@& \t";
    const std::size_t begin = chat.find_first_not_of(prefix_characters);
    if (begin == std::string_view::npos ||
        chat.substr(0, begin).find_first_of("!@&") == chat.npos) {
        return std::nullopt;
    }
    const std::size_t end = chat.find_first_of(" \t", begin);
    if (end == std::string_view::npos || trim(chat.substr(end)).empty()) return std::nullopt;
    const std::string_view command = chat.substr(begin, end - begin);
    if (!equal_ignoring_ascii_case(command, "login") &&
        !equal_ignoring_ascii_case(command, "setpassword")) {
        return std::nullopt;
    }
    return std::string(chat.substr(0, end)) + " ********";
}

std::string log_line_without_password(std::string_view line) {
    constexpr std::string_view prefixes = "!@&";
    for (auto at = line.find_first_of(prefixes); at != line.npos;
         at = line.find_first_of(prefixes, at + 1)) {
        if (const auto masked = with_masked_password(line.substr(at))) {
            return with_masked_info_values(std::string(line.substr(0, at)) + *masked);
        }
    }
    return with_masked_info_values(std::string(line));
}

std::optional<Event> with_masked_password(const Event& event) {
    const std::string* text = event.text();
    if (!text) return std::nullopt;
    std::optional<std::string> masked = with_masked_password(*text);
    if (!masked) return std::nullopt;
    Event copy = event;
    copy.data = Text{*std::move(masked)};
    return copy;
}

}  // namespace qv
