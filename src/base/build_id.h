#pragma once

#include <string_view>

namespace qv {

// "2.0.0".
std::string_view version();
// Version, source revision and build time: "2.0.0-1a2b3c4d-20260614181418".
std::string_view build_hash();

}  // namespace qv
