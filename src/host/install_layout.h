#pragma once

#include <filesystem>
#include <optional>

// The layout of a game server's install directory.
namespace qv::host {

std::filesystem::path game_data_dir(const std::filesystem::path& install_dir);
std::filesystem::path server_cfg_path(const std::filesystem::path& install_dir);
// Where the present server.cfg is kept when it is replaced: the first of "server.cfg.old",
// "server.cfg.old2" and so on that is free or has the same text.
std::filesystem::path old_server_cfg_path(const std::filesystem::path& install_dir);
std::filesystem::path game_log_path(const std::filesystem::path& install_dir);

// A file that exists from the start of an extraction until its successful end, and during a
// removal.
std::filesystem::path incomplete_marker_path(const std::filesystem::path& install_dir);

// Whether the game data is there, unpacked to the end or put there by the operator.
bool has_game_files(const std::filesystem::path& install_dir);

// The executable of the dedicated server.
std::optional<std::filesystem::path> find_urt_binary(const std::filesystem::path& install_dir);
// The same, but throws Error when there is none.
std::filesystem::path require_urt_binary(const std::filesystem::path& install_dir);

// Lets those who may read the executable run it, unless this process can already. Throws Error.
void make_executable(const std::filesystem::path& executable);

// Creates an empty game log unless there is one, so that a bot can follow it before the server's
// first start. Throws Error.
void create_game_log(const std::filesystem::path& install_dir);

}  // namespace qv::host
