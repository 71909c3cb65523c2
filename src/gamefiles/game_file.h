#pragma once

#include <filesystem>
#include <string>
#include <string_view>

// Text files of the game server, such as server.cfg and the map cycle. Both functions throw Error
// with the system's message alone, also for a path with a NUL and for a device or a pipe.
namespace qv::gamefiles {

// The whole file. Text that is not valid UTF-8 is an error: a repaired copy would be saved back.
std::string read_game_file(const std::filesystem::path& path);

enum class IfMissing { create, fail };

// Replaces the file's content atomically, keeping its owner and mode. The game directory often
// belongs to another user: where it is not writable, or a new file could not be given the old
// owner, the file is written in place. A write-protected file is an error.
void write_game_file(const std::filesystem::path& path, std::string_view text,
                     IfMissing if_missing = IfMissing::create);

}  // namespace qv::gamefiles
