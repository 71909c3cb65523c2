#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace qv {

// All of these draw from the system's random source and may be used for secrets.
std::string random_bytes(std::size_t count);
// A number below the limit, each equally likely. The limit is at least 1.
std::uint64_t random_below(std::uint64_t limit);
// That many characters out of A to Z, a to z and 0 to 9.
std::string random_text(std::size_t length);
// A version 4 UUID in lower case with hyphens.
std::string uuid4();

}  // namespace qv
