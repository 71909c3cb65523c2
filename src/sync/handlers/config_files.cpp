#include <algorithm>
#include <array>

#include "base/error_prefix.h"
#include "base/file.h"
#include "base/home.h"
#include "base/log.h"
#include "base/text.h"
#include "gamefiles/browse.h"
#include "gamefiles/config_checks.h"
#include "gamefiles/game_file.h"
#include "gamefiles/game_log_check.h"
#include "gamefiles/paths.h"
#include "gamefiles/server_cfg.h"
#include "sync/handlers/handlers.h"

namespace qv::sync {
namespace {

namespace fs = std::filesystem;

// Where the path leads after links and "..", if that is a game directory or the home directory.
std::optional<fs::path> allowed_config_path(const fs::path& path) {
    constexpr std::array game_directory_names{"q3ut4", "urbanterror", "q3a"};
    fs::path resolved;
    try {
        resolved = gamefiles::resolve_target(path);
    } catch (const Error&) {
        return std::nullopt;
    }
    const auto contains = [&](const char* name) {
        return resolved.native().find(name) != std::string::npos;
    };
    if (std::ranges::any_of(game_directory_names, contains)) return resolved;
    const auto home = home_dir();
    if (home && gamefiles::is_within(resolved, *home)) return resolved;
    return std::nullopt;
}

// Compares components, without resolving anything.
bool has_path_prefix(const fs::path& path, const fs::path& directory) {
    const fs::path prefix = directory.has_filename() ? directory : directory.parent_path();
    return std::ranges::mismatch(prefix, path).in1 == prefix.end();
}

// `failure` begins the message of the Error.
std::string read_text(const fs::path& path, std::string_view failure) {
    return with_error_prefix(failure, [&] { return gamefiles::read_game_file(path); });
}

// For a game directory without a readable server.cfg: the first ".cfg" file with "server" in its
// name, else the first one.
fs::path fallback_server_cfg(const fs::path& game_dir) {
    std::vector<fs::path> files;
    std::error_code error;
    for (fs::directory_iterator entry(game_dir, error), end; entry != end; entry.increment(error)) {
        if (gamefiles::has_cfg_extension(entry->path())) files.push_back(entry->path());
    }
    if (files.empty()) {
        throw Error("No server.cfg found in {} (also tried any *.cfg)", game_dir.string());
    }
    std::ranges::sort(files);
    const auto named = std::ranges::find_if(files, [](const fs::path& file) {
        return contains_ignoring_case(file.filename().native(), "server");
    });
    return named == files.end() ? files.front() : *named;
}

}  // namespace

response::ConfigFiles handle(const request::ScanConfigFiles&, HandlerContext&) {
    auto scan = gamefiles::scan_config_files(require_home_dir());
    log::info("Scanned for config files",
              {{"count", scan.files.size()}, {"dirs", scan.directories.size()}});
    return {std::move(scan.files)};
}

response::ParsedConfig handle(const request::ParseConfigFile& request, HandlerContext&) {
    if (!gamefiles::has_cfg_extension(request.path)) throw Error("Only .cfg files can be read");
    const auto file = allowed_config_path(request.path);
    if (!file) throw Error("Path is not under a recognized game server directory");
    if (!gamefiles::has_cfg_extension(*file)) throw Error("Only .cfg files can be read");

    std::string text = read_text(*file, "Cannot read file");
    const gamefiles::ServerCfg cfg = gamefiles::parse_server_cfg(text);
    log::info("Parsed config file",
              {{"path", request.path}, {"settings_count", cfg.settings.size()}});
    return {.settings = {.address = "",
                         .port = cfg.net_port().value_or(0),  // 0: not set
                         .rcon_password = cfg.rcon_password(),
                         .game_log = cfg.game_log(request.path),
                         .server_cfg_path = request.path},
            .checks = gamefiles::run_config_checks(cfg),
            .all_settings = cfg.settings,
            .raw = std::move(text)};
}

response::DirectoryListing handle(const request::BrowseFiles& request, HandlerContext&) {
    const fs::path home = require_home_dir();
    const std::array<fs::path, 3> roots{home, "/opt/urbanterror", "/usr/local/games/urbanterror"};
    const fs::path asked = request.path.empty() ? home : expand_home(request.path);

    // A root may be a link, and the browser continues from the resolved path that it was given.
    const auto names_root = [&](const fs::path& root) {
        std::error_code ignored;
        const fs::path target = fs::canonical(root, ignored);
        return has_path_prefix(asked, root) || (!target.empty() && has_path_prefix(asked, target));
    };
    if (std::ranges::none_of(roots, names_root)) {
        throw Error("Access denied: path must be under home directory or known game directories");
    }
    const fs::path directory =
        with_error_prefix("Cannot access path", [&] { return gamefiles::resolve_path(asked); });
    if (std::ranges::none_of(
            roots, [&](const auto& root) { return gamefiles::is_within(directory, root); })) {
        throw Error("Access denied: resolved path is outside allowed directories");
    }

    auto entries = gamefiles::browse_directory(directory);
    log::info("Browsed directory", {{"path", directory.string()}, {"count", entries.size()}});
    return {repair_utf8(directory.string()), std::move(entries)};
}

response::Ok handle(const request::SaveConfigFile& request, HandlerContext&) {
    const auto file = allowed_config_path(request.path);
    if (!file) throw Error("Refusing to write outside game-server directories: {}", request.path);
    if (!gamefiles::has_cfg_extension(request.path) || !gamefiles::has_cfg_extension(*file)) {
        throw Error("Only .cfg files can be written");
    }
    with_error_prefix("Cannot write " + request.path,
                      [&] { gamefiles::write_game_file(*file, request.contents); });
    log::info("Config file written by master",
              {{"path", request.path}, {"bytes", request.contents.size()}});
    return {fmt::format("Wrote {} bytes to {}", request.contents.size(), request.path)};
}

response::ServerCfg handle(const request::GetServerCfg&, HandlerContext& context) {
    const ServerSection server = context.current_config().server;
    if (server.server_cfg_path && !trim(*server.server_cfg_path).empty()) {
        const std::string path = expand_home(trim(*server.server_cfg_path));
        return {path, read_text(path, fmt::format("Configured server_cfg_path {} is not readable",
                                                  path))};
    }

    const auto game_dir = gamefiles::game_dir_from_log(server.game_log);
    if (!game_dir) {
        throw Error(
            "Cannot determine server directory (set server.server_cfg_path or server.game_log)");
    }
    try {
        const fs::path path = *game_dir / "server.cfg";
        return {path.string(), gamefiles::read_game_file(path)};
    } catch (const Error&) {
        const std::string path = fallback_server_cfg(*game_dir);
        return {path, read_text(path, "Cannot read " + path)};
    }
}

response::GameLogCheck handle(const request::CheckGameLog& request, HandlerContext&) {
    return gamefiles::check_game_log(request.path);
}

}  // namespace qv::sync
