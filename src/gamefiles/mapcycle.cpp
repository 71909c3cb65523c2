#include "gamefiles/mapcycle.h"

#include "base/error.h"
#include "base/text.h"
#include "core/bot_context.h"
#include "gamefiles/game_file.h"
#include "gamefiles/paths.h"
#include "model/maps.h"
#include "rcon/variables.h"

namespace qv::gamefiles {

std::string get_mapcycle_filename(std::string_view reply, const std::filesystem::path& game_dir) {
    const std::filesystem::path name = read_cvar_value(reply).value_or("");
    const bool is_usable =
        !name.empty() && name.is_relative() && is_within(game_dir / name, game_dir);
    return is_usable ? name.string() : std::string(default_mapcycle_name);
}

std::string resolve_mapcycle_name(const BotContext& bot, const std::filesystem::path& game_dir) {
    try {
        return get_mapcycle_filename(bot.get_cvar("g_mapcycle"), game_dir);
    } catch (const Error&) {
        return std::string(default_mapcycle_name);
    }
}

std::filesystem::path checked_mapcycle_path(const std::filesystem::path& game_dir,
                                            std::string_view name) {
    std::filesystem::path path = game_dir / name;
    if (!is_within(path, game_dir)) {
        throw Error("The map cycle {} does not resolve to a file inside the game directory",
                    path.string());
    }
    return path;
}

std::vector<std::string> parse_mapcycle(std::string_view text) {
    std::vector<std::string> maps;
    for (const std::string_view line : lines(text)) {
        const std::vector<std::string_view> parts = words(line);
        if (parts.empty()) continue;
        const std::string_view first = parts.front();
        if (first.starts_with("//") || first.find_first_of("#{}") == 0) continue;
        maps.emplace_back(first);
    }
    return maps;
}

void check_map_names(const std::vector<std::string>& maps) {
    for (const std::string& map : maps) {
        if (!is_map_name(map)) throw Error("Invalid map name: {}", map);
    }
}

void write_mapcycle(const std::filesystem::path& path, const std::vector<std::string>& maps) {
    write_game_file(path, join(maps, "\n") + "\n");
}

}  // namespace qv::gamefiles
