#pragma once

#include <filesystem>
#include <stop_token>

#include "base/descriptor.h"

namespace qv {

// Waits for the exclusive right to replace the file, or files in the directory, against other
// threads and processes that lock the same path. It is held until the descriptor is closed. Throws
// Error on failure or on a stop request.
[[nodiscard]] Descriptor lock_for_replacement(const std::filesystem::path& path,
                                              const std::stop_token& stop = {});

}  // namespace qv
