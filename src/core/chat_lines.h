#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace qv {

// An answer as lines that the game shows whole. Line breaks are kept, and long lines are broken at
// blanks; what continues a line begins in the colour in which it left off. Sending a line takes
// 0.4 s: keep answers short.
std::vector<std::string> chat_lines(std::string_view text);

// Big text ends at the first quotation mark: apostrophes take their place.
std::string without_quotes(std::string_view text);

}  // namespace qv
