#pragma once

#include <filesystem>
#include <string>
#include <vector>

namespace qv {

// Symbolic links are followed. False on any error.
bool path_exists(const std::filesystem::path& path);

// The absolute path without symbolic links; the argument itself when it cannot be resolved.
std::filesystem::path canonical_or_unchanged(const std::filesystem::path& path);

// Creates the directory and its missing parents. Throws Error with the system's message alone.
void create_directory_tree(const std::filesystem::path& path);

// The sorted names of the subdirectories, not counting symbolic links. Empty when the directory
// cannot be read.
std::vector<std::string> subdirectory_names(const std::filesystem::path& path);

}  // namespace qv
