#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

namespace qv {
struct BotContext;
}

// Paths that come from outside the process: from a browser, the master or the game server.
namespace qv::gamefiles {

// Throws Error with the system's "Invalid argument" text when the path contains a NUL. A system
// call would ignore what follows it, and so open another file than the one that was checked.
void reject_nul(const std::filesystem::path& path);

// The absolute path of an existing file or directory, without links, "." and "..". Throws Error
// with the system's message.
std::filesystem::path resolve_path(const std::filesystem::path& path);

// As resolve_path(), but the end of the path need not exist: the result is where writing to the
// path would create the file. A link to a missing file is followed too.
std::filesystem::path resolve_target(const std::filesystem::path& path);

// Whether the path is the directory or lies below it once both are resolved as by
// resolve_target(). False when one of them cannot be resolved.
bool is_within(const std::filesystem::path& path, const std::filesystem::path& directory);

// Whether the final extension is exactly "cfg". False for a path with a NUL.
bool has_cfg_extension(const std::filesystem::path& path);

// The directory of the configured game log, with "~/" expanded; the game's other files are there.
// Empty for a bare file name; nullopt when no log is configured or the path is the root.
std::optional<std::filesystem::path> game_dir_from_log(const std::optional<std::string>& game_log);

// The game directory below the path in a variable of the game server: "fs_homepath" for the files
// that it writes, "fs_basepath" for its installation. nullopt when it does not report the variable.
std::optional<std::filesystem::path> game_dir_from_cvar(const BotContext& bot,
                                                        std::string_view name);

}  // namespace qv::gamefiles
