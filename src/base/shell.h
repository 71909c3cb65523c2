#pragma once

#include <string>
#include <string_view>

namespace qv {

// The text as one word of a POSIX shell command line. It is single-quoted only where needed.
std::string shell_quote(std::string_view text);

}  // namespace qv
