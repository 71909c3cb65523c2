#include "host/game_files.h"

#include "base/directory.h"
#include "base/error.h"
#include "base/file.h"

namespace qv::host {

namespace fs = std::filesystem;

fs::path game_data_dir(const fs::path& install_dir) {
    return install_dir / "q3ut4";
}

fs::path server_cfg_path(const fs::path& install_dir) {
    return game_data_dir(install_dir) / "server.cfg";
}

fs::path game_log_path(const fs::path& install_dir) {
    return game_data_dir(install_dir) / "games.log";
}

fs::path incomplete_marker_path(const fs::path& install_dir) {
    return install_dir / ".qv-incomplete";
}

bool has_game_files(const fs::path& install_dir) {
    std::error_code ignored;
    return fs::is_directory(game_data_dir(install_dir), ignored) &&
           !path_exists(incomplete_marker_path(install_dir));
}

std::optional<fs::path> find_urt_binary(const fs::path& install_dir) {
    for (const char* suffix : {".x86_64", ".x86", ".i386", ""}) {
        const fs::path path = install_dir / (std::string("Quake3-UrT-Ded") + suffix);
        std::error_code ignored;
        if (fs::is_regular_file(path, ignored)) return path;
    }
    return std::nullopt;
}

fs::path require_urt_binary(const fs::path& install_dir) {
    if (auto path = find_urt_binary(install_dir)) return *path;
    throw Error("No UrT dedicated binary found under {} (looked for Quake3-UrT-Ded*).",
                install_dir.string());
}

void create_game_log(const fs::path& install_dir) {
    if (!path_exists(game_log_path(install_dir))) replace_file(game_log_path(install_dir), "");
}

}  // namespace qv::host
