#include "base/shell.h"

#include "base/text.h"

namespace qv {

std::string shell_quote(std::string_view text) {
    constexpr std::string_view plain =
        "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789_-+./:@,";
    if (!text.empty() && text.find_first_not_of(plain) == text.npos) return std::string(text);
    return "'" + replace_all(text, "'", R"('\'')") + "'";
}

}  // namespace qv
