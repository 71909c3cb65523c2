#pragma once

#include <filesystem>
#include <stop_token>

#include "base/descriptor.h"

namespace qv {

// Waits for an exclusive flock on the directory, against other threads and processes. It is held
// until the descriptor is closed. Throws Error on failure or on a stop request.
[[nodiscard]] Descriptor lock_directory(const std::filesystem::path& directory,
                                        const std::stop_token& stop = {});

}  // namespace qv
