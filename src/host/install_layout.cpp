#include "host/install_layout.h"

#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>

#include "base/directory.h"
#include "base/error_prefix.h"
#include "base/file.h"

namespace qv::host {

namespace fs = std::filesystem;

fs::path game_data_dir(const fs::path& install_dir) {
    return install_dir / "q3ut4";
}

fs::path server_cfg_path(const fs::path& install_dir) {
    return game_data_dir(install_dir) / "server.cfg";
}

fs::path old_server_cfg_path(const fs::path& install_dir) {
    const std::string cfg = server_cfg_path(install_dir);
    const auto text = try_read_file(cfg);
    std::string old = cfg + ".old";
    for (int number = 2; path_exists(old) && (!text || try_read_file(old) != text); ++number) {
        old = fmt::format("{}.old{}", cfg, number);
    }
    return old;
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

void make_executable(const fs::path& executable) {
    if (access(executable.c_str(), X_OK) == 0) return;
    struct stat status;
    if (stat(executable.c_str(), &status) != 0 ||
        chmod(executable.c_str(), (status.st_mode & 0777) | (status.st_mode & 0444) >> 2) != 0) {
        const std::string reason = system_error_text(errno);
        throw Error("Cannot make {} executable: {}", executable.string(), reason);
    }
}

void create_game_log(const fs::path& install_dir) {
    const fs::path path = game_log_path(install_dir);
    if (!path_exists(path)) with_error_prefix(path.native(), [&] { replace_file(path, ""); });
}

}  // namespace qv::host
