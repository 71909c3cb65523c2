#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace qv {

// All of these use the system's secure random source and are suitable for secrets.
std::string random_bytes(std::size_t count);
// A uniformly distributed number below `limit`, which must be at least 1.
std::uint64_t random_below(std::uint64_t limit);
// A string of ASCII letters and digits.
std::string random_text(std::size_t length);
// A version 4 UUID in lower case with hyphens.
std::string uuid4();

}  // namespace qv
