#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "sync/protocol/files.h"

// Finds the configuration files of game servers. Entries that cannot be read are skipped, and
// invalid UTF-8 in names is replaced.
namespace qv::gamefiles {

// The subdirectories of a directory, then its ".cfg" files, each sorted by name ignoring case.
// Hidden entries are left out and links are not followed. The caller restricts the path. Throws
// Error "Cannot read directory: {}".
std::vector<sync::DirEntry> browse_directory(const std::filesystem::path& directory);

struct ConfigScan {
    std::vector<sync::ConfigFileEntry> files;  // sorted by path
    std::vector<std::string> directories;      // those that exist and were searched
};

// Lists the ".cfg" files in the usual game directories, and in "q3ut4" of every subdirectory of
// `home`.
ConfigScan scan_config_files(const std::filesystem::path& home);

}  // namespace qv::gamefiles
