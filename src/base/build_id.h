#pragma once

#include <string_view>

namespace qv {

// "2.0.0".
std::string_view version();
// Version, source revision and build time: "2.0.0-1a2b3c4d-20260614181418".
std::string_view build_hash();

// The second and third part of build_hash().
inline std::string_view git_commit() {
    return build_hash().substr(version().size() + 1, 8);
}
inline std::string_view build_timestamp() {
    return build_hash().substr(build_hash().rfind('-') + 1);
}

// The name under which update manifests list this executable.
inline constexpr std::string_view platform = "linux-x86_64";

}  // namespace qv
