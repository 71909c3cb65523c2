#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace qv {

// Splits a text into lines that the game displays in full. Line breaks are kept, long lines are
// wrapped at blanks, and a continuation starts in the colour that was active. The server takes five
// lines a second, so keep texts short.
std::vector<std::string> chat_lines(std::string_view text);

// Replaces double quotes with apostrophes, for a text that is sent inside double quotes.
std::string without_quotes(std::string_view text);

}  // namespace qv
