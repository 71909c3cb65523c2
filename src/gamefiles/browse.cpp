#include "gamefiles/browse.h"

#include <sys/stat.h>

#include <algorithm>
#include <chrono>
#include <utility>

#include "base/error.h"
#include "base/text.h"
#include "base/time.h"

namespace qv::gamefiles {
namespace {

namespace fs = std::filesystem;

// The entries that could be read; `error` says why the listing ended early.
std::vector<fs::path> list(const fs::path& directory, std::error_code& error) {
    std::vector<fs::path> paths;
    for (fs::directory_iterator entry(directory, error), end; entry != end;
         entry.increment(error)) {
        paths.push_back(entry->path());
    }
    return paths;
}

std::vector<fs::path> game_directories(const fs::path& home) {
    std::vector<fs::path> candidates{
        home / ".q3a/q3ut4",        home / "q3ut4",
        home / "urbanterror/q3ut4", home / "urbanterror/UrbanTerror43/q3ut4",
        "/opt/urbanterror/q3ut4",   "/usr/local/games/urbanterror/q3ut4"};
    std::error_code ignored;
    for (const fs::path& entry : list(home, ignored)) {
        if (std::ranges::count(candidates, entry / "q3ut4") == 0) {
            candidates.push_back(entry / "q3ut4");
        }
    }
    std::erase_if(candidates, [&](const fs::path& path) { return !is_directory(path, ignored); });
    return candidates;
}

Time modification_time(const struct stat& status) {
    return from_unix_seconds(status.st_mtim.tv_sec) +
           std::chrono::nanoseconds(status.st_mtim.tv_nsec);
}

}  // namespace

std::vector<sync::DirEntry> browse_directory(const fs::path& directory) {
    std::error_code error;
    const std::vector<fs::path> paths = list(directory, error);
    if (error && paths.empty()) {
        throw Error("Cannot read directory: {}", system_error_text(error.value()));
    }

    std::vector<sync::DirEntry> entries;
    for (const fs::path& path : paths) {
        std::string name = repair_utf8(path.filename().string());
        struct stat status;
        if (name.starts_with('.') || lstat(path.c_str(), &status) != 0) continue;
        const bool is_dir = S_ISDIR(status.st_mode);
        if (!is_dir && !name.ends_with(".cfg")) continue;
        entries.push_back({std::move(name), is_dir, static_cast<std::uint64_t>(status.st_size)});
    }
    std::ranges::stable_sort(entries, {}, [](const sync::DirEntry& entry) {
        return std::pair(!entry.is_dir, lower(entry.name));
    });
    return entries;
}

ConfigScan scan_config_files(const fs::path& home) {
    ConfigScan scan;
    for (const fs::path& directory : game_directories(home)) {
        scan.directories.push_back(repair_utf8(directory.string()));
        std::error_code ignored;
        for (const fs::path& path : list(directory, ignored)) {
            struct stat status;
            if (path.extension() != ".cfg" || stat(path.c_str(), &status) != 0) continue;
            if (!S_ISREG(status.st_mode)) continue;
            scan.files.push_back({repair_utf8(path.string()),
                                  static_cast<std::uint64_t>(status.st_size),
                                  rfc3339_offset(modification_time(status))});
        }
    }
    std::ranges::sort(scan.files, {}, &sync::ConfigFileEntry::path);
    return scan;
}

}  // namespace qv::gamefiles
