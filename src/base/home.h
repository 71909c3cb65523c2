#pragma once

#include <filesystem>
#include <optional>

namespace qv {

// The home directory of the service user, unresolved: `HOME`, else `USERPROFILE`. A value that is
// empty, relative or not UTF-8 counts as unset.
std::optional<std::filesystem::path> home_dir();

// As home_dir(), but throws Error "Cannot determine home directory".
std::filesystem::path require_home_dir();

}  // namespace qv
