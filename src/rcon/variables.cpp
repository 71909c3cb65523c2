#include "rcon/variables.h"

#include <fmt/format.h>

#include "base/text.h"

namespace qv {

bool is_name_letter(char letter) {
    return (letter >= 'a' && letter <= 'z') || (letter >= 'A' && letter <= 'Z') ||
           (letter >= '0' && letter <= '9') || letter == '_';
}

bool holds_secret(std::string_view name) {
    return contains_ignoring_case(name, "password") ||
           equal_ignoring_ascii_case(name, "auth_owners");
}

std::string without_secrets(std::string_view command) {
    const auto is_letter = [&](std::size_t at) { return is_name_letter(command[at]); };
    for (std::size_t start = 0; start < command.size(); ++start) {
        std::size_t end = start;
        while (end < command.size() && is_letter(end)) ++end;
        if (holds_secret(command.substr(start, end - start)) &&
            !trim(command.substr(end)).empty()) {
            return fmt::format("{} {}", command.substr(0, end), hidden);
        }
        start = end;
    }
    return std::string(command);
}

}  // namespace qv
