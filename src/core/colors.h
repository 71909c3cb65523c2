#pragma once

#include <string>
#include <string_view>

namespace qv {

// Texts in the game change colour at a caret and the character behind it.

// Without each caret and whatever character follows it, a caret at the end included.
std::string strip_colors(std::string_view text);

// Without each caret that an ASCII letter or digit follows, and that character. Other carets stay.
std::string strip_color_codes(std::string_view text);

}  // namespace qv
