#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <stop_token>
#include <string>
#include <vector>

#include "host/archive.h"

namespace qv::host {

struct UrtMirror {
    std::string url;
    std::uint64_t min_bytes = 500 * 1024 * 1024;  // anything shorter is taken for an error page
    ArchiveFormat format = ArchiveFormat::Zip;
};

// Unpacks the game's release archive from the first mirror that works into the install directory.
// With a cache directory the archive is kept there under the file name of its URL, and reused
// without any request. Throws Error, which says why a cached archive was rejected and lists the
// failure of each mirror. After a failed extraction has_game_files() is false.
void download_and_extract_game(const std::vector<UrtMirror>& mirrors,
                               const std::filesystem::path& install_dir,
                               const std::optional<std::filesystem::path>& cache_dir,
                               const std::stop_token& stop = {});

}  // namespace qv::host
