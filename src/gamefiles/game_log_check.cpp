#include "gamefiles/game_log_check.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <sys/stat.h>

#include <cerrno>
#include <ctime>

#include "base/descriptor.h"
#include "base/error.h"
#include "base/file.h"
#include "base/text.h"

namespace qv::gamefiles {
namespace {

std::string size_text(std::uint64_t bytes) {
    if (bytes < 1024) return fmt::format("{} B", bytes);
    const double kilobytes = static_cast<double>(bytes) / 1024;
    if (kilobytes < 1024) return fmt::format("{:.1f} KB", kilobytes);
    return fmt::format("{:.1f} MB", kilobytes / 1024);
}

std::string age_text(std::optional<std::uint64_t> seconds) {
    if (!seconds) return "modification time unknown";
    if (*seconds < 60) return "updated in the last minute";
    if (*seconds < 3600) return fmt::format("last updated {} minute(s) ago", *seconds / 60);
    if (*seconds < 86400) return fmt::format("last updated {} hour(s) ago", *seconds / 3600);
    return fmt::format("last updated {} day(s) ago — is the game server running?",
                       *seconds / 86400);
}

// nullopt for a time in the future.
std::optional<std::uint64_t> seconds_since(const timespec& time) {
    timespec current;
    clock_gettime(CLOCK_REALTIME, &current);
    const auto seconds = current.tv_sec - time.tv_sec - (current.tv_nsec < time.tv_nsec ? 1 : 0);
    if (seconds < 0) return std::nullopt;
    return static_cast<std::uint64_t>(seconds);
}

}  // namespace

sync::response::GameLogCheck check_game_log(const std::string& path) {
    sync::response::GameLogCheck check{.path = path};
    const std::string_view name = trim(path);
    if (name.empty()) {
        check.message = "Game log path is empty";
        return check;
    }
    const std::filesystem::path file = expand_home(name);
    struct stat status;
    const bool has_nul = name.find('\0') != name.npos;
    if (has_nul || stat(file.c_str(), &status) != 0) {
        check.message =
            !has_nul && errno == EACCES
                ? fmt::format("Permission denied reading {}: {}", name, system_error_text(EACCES))
                : fmt::format("File does not exist: {}", name);
        return check;
    }

    check.exists = true;
    check.size = static_cast<std::uint64_t>(status.st_size);
    check.modified_secs_ago = seconds_since(status.st_mtim);
    std::error_code error;
    const std::filesystem::path resolved = std::filesystem::canonical(file, error);
    if (!error) check.resolved_path = repair_utf8(resolved.string());

    check.is_file = S_ISREG(status.st_mode);
    check.readable = check.is_file && Descriptor(open(file.c_str(), O_RDONLY | O_CLOEXEC));
    check.ok = check.readable;
    if (!check.is_file) {
        check.message = fmt::format("Path exists but is not a regular file: {}", name);
    } else if (!check.readable) {
        check.message =
            fmt::format("File exists but is not readable (check permissions): {}", name);
    } else {
        check.message =
            fmt::format("OK — {}, {}", size_text(*check.size), age_text(check.modified_secs_ago));
    }
    return check;
}

}  // namespace qv::gamefiles
