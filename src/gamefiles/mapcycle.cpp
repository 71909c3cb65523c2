#include "gamefiles/mapcycle.h"

#include <algorithm>
#include <cstdlib>

#include "base/directory.h"
#include "base/error.h"
#include "base/error_prefix.h"
#include "base/text.h"
#include "core/bot_context.h"
#include "gamefiles/game_file.h"
#include "gamefiles/paths.h"
#include "model/maps.h"
#include "rcon/variables.h"

namespace qv::gamefiles {
namespace {

struct CycleEntry {
    std::string_view map;
    std::string settings = {};  // all text from the name to the closing brace
    bool stays = false;
};

// The position of the first of `characters` outside quotes and comments, from `position` on; the
// text's size when there is none.
std::size_t find_unquoted(std::string_view text, std::string_view characters,
                          std::size_t position) {
    bool in_quotes = false;
    bool in_comment = false;
    for (; position < text.size(); ++position) {
        const char c = text[position];
        if (c == '\n') in_quotes = in_comment = false;
        if (c == '"' && !in_comment) in_quotes = !in_quotes;
        if (in_quotes) continue;
        if (c == '#' || text.substr(position, 2) == "//") in_comment = true;
        if (!in_comment && characters.find(c) != characters.npos) break;
    }
    return position;
}

std::vector<CycleEntry> parse_entries(std::string_view text) {
    std::vector<CycleEntry> entries;
    std::size_t name_end = 0;
    for (std::size_t start = 0; start < text.size(); ++start) {
        const std::size_t end = find_unquoted(text, "\n{", start);
        const auto parts = words(text.substr(start, end - start));
        if (!parts.empty() && !parts[0].starts_with("//") && parts[0].find_first_of("#}") != 0) {
            entries.push_back({parts[0]});
            name_end = parts[0].data() + parts[0].size() - text.data();
        }
        start = end;
        if (end == text.size() || text[end] != '{') continue;
        start = find_unquoted(text, "}", end);
        if (entries.empty()) continue;
        entries.back().settings = text.substr(name_end, start + 1 - name_end);
        if (start == text.size()) entries.back().settings += "\n}";
    }
    return entries;
}

// Marks the entries that the new list keeps. It has only names: of several entries for one map, the
// one nearest to the previous match is taken to stay.
void mark_staying(std::vector<CycleEntry>& entries, const std::vector<std::string>& maps) {
    auto next = entries.begin();
    for (const std::string& map : maps) {
        auto nearest = entries.end();
        for (auto entry = entries.begin(); entry != entries.end(); ++entry) {
            if (entry->map != map || entry->stays) continue;
            if (nearest == entries.end() || std::abs(entry - next) < std::abs(nearest - next)) {
                nearest = entry;
            }
        }
        if (nearest == entries.end()) continue;
        nearest->stays = true;
        next = nearest + 1;
    }
}

bool is_missing(const std::filesystem::path& path) {
    std::error_code ignored;
    return status(path, ignored).type() == std::filesystem::file_type::not_found;
}

std::filesystem::path checked_path(const std::filesystem::path& game_dir, std::string_view name) {
    std::filesystem::path path = game_dir / name;
    if (!is_within(path, game_dir)) {
        throw Error("The map cycle {} does not resolve to a file inside the game directory",
                    path.string());
    }
    return path;
}

}  // namespace

std::string get_mapcycle_filename(std::string_view reply, const std::filesystem::path& game_dir) {
    const std::filesystem::path name = read_cvar_value(reply).value_or("");
    const bool is_usable =
        !name.empty() && name.is_relative() && is_within(game_dir / name, game_dir);
    return is_usable ? name.string() : std::string(default_mapcycle_name);
}

std::string resolve_mapcycle_name(const BotContext& bot, const std::filesystem::path& game_dir) {
    return with_error_prefix("The map cycle file is unknown", [&] {
        const RconReply reply = bot.rcon.query("g_mapcycle");
        if (!reply.answered) throw Error("no reply from the game server");
        return get_mapcycle_filename(reply.text, game_dir);
    });
}

std::filesystem::path find_mapcycle(const BotContext* bot, const std::filesystem::path& game_dir,
                                    std::string_view name) {
    std::filesystem::path path = checked_path(game_dir, name);
    if (bot == nullptr || !is_missing(path)) return path;
    // The log need not be in the game's own directory.
    const auto home = game_dir_from_cvar(*bot, "fs_homepath");
    if (!home) throw Error("The game server does not report fs_homepath");
    if (path_exists(*home)) path = checked_path(*home, name);
    if (!is_missing(path)) return path;
    const auto installation = game_dir_from_cvar(*bot, "fs_basepath");
    if (!installation || is_missing(*installation)) {
        throw Error(
            "There is no {0}, and the bot cannot find q3ut4 in the game server's fs_basepath. Copy "
            "the game's map cycle to {0}, or create an empty file there if it has none",
            path.string());
    }
    return is_missing(*installation / name) ? path : checked_path(*installation, name);
}

std::vector<std::string> parse_mapcycle(std::string_view text) {
    std::vector<std::string> maps;
    for (const CycleEntry& entry : parse_entries(text)) maps.emplace_back(entry.map);
    return maps;
}

void check_map_names(const std::vector<std::string>& maps) {
    for (const std::string& map : maps) {
        if (!is_map_name(map)) throw Error("Invalid map name: {}", map);
    }
}

std::string read_mapcycle(const std::filesystem::path& path) {
    return is_missing(path) ? "" : read_game_file(path);
}

void write_mapcycle(const std::filesystem::path& path, const std::vector<std::string>& maps) {
    const std::string old_text = replace_all(read_mapcycle(path), "\r\n", "\n");
    std::vector<CycleEntry> entries = parse_entries(old_text);
    mark_staying(entries, maps);
    std::vector<std::string> written = maps;
    for (std::string& map : written) {
        const auto entry = std::ranges::find_if(
            entries, [&](const CycleEntry& old) { return old.stays && old.map == map; });
        if (entry == entries.end()) continue;
        map += entry->settings;
        entry->stays = false;
    }
    write_game_file(path, join(written, "\n") + "\n");
}

}  // namespace qv::gamefiles
