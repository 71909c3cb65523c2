#pragma once

#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

namespace qv {
struct BotContext;
}

// The map cycle file: the maps that the game server plays in turn, one per line. A map may be
// followed by its settings in braces.
namespace qv::gamefiles {

inline constexpr std::string_view default_mapcycle_name = "mapcycle.txt";

// The file name in the game server's reply to "g_mapcycle". The default name when the reply has no
// value, or the value is absolute or leads out of the game directory, links included.
std::string get_mapcycle_filename(std::string_view reply, const std::filesystem::path& game_dir);

// Asks the game server for the file name. Throws Error when it does not answer: the default name
// could be another map cycle.
std::string resolve_mapcycle_name(const BotContext& bot, const std::filesystem::path& game_dir);

// The path at which to read or write the named file: the first that exists in the directory of the
// game log, in the game server's home directory and in its installation. A new file belongs in the
// home directory, or beside the log if that one is not visible here. Throws Error when the path
// leads out of its directory, as even the default name can if it is a link, or when the game server
// does not answer or its installation is not visible: a new file would replace the one there.
// Without a bot, only the directory of the log counts.
std::filesystem::path find_mapcycle(const BotContext* bot, const std::filesystem::path& game_dir,
                                    std::string_view name);

// The text of the file; empty when it does not exist. Throws Error as read_game_file() does.
std::string read_mapcycle(const std::filesystem::path& path);

// The first word of each line, without comments and the settings in braces.
std::vector<std::string> parse_mapcycle(std::string_view text);

// Throws Error "Invalid map name: {}" for the first name that is_map_name() refuses.
void check_map_names(const std::vector<std::string>& maps);

// Creates or replaces the file, with names that passed check_map_names(). A map that stays keeps
// its settings; comments elsewhere are removed. Throws Error when the old file cannot be read or
// replaced.
void write_mapcycle(const std::filesystem::path& path, const std::vector<std::string>& maps);

}  // namespace qv::gamefiles
