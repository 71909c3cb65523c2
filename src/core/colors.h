#pragma once

#include <string>
#include <string_view>

namespace qv {

// In game texts, a caret and the next character form a colour code.

// Removes each caret and the character after it, including a trailing caret.
std::string strip_colors(std::string_view text);

// Removes only colour codes made of a caret and an ASCII letter or digit.
std::string strip_color_codes(std::string_view text);

}  // namespace qv
