#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace qv {

// A long answer as lines that the game shows whole, broken at blanks; each line begins in the
// colour in which the one before it ended. Sending a line takes 0.4 s: keep answers short.
std::vector<std::string> chat_lines(std::string_view text);

}  // namespace qv
