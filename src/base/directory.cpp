#include "base/directory.h"

#include <algorithm>

#include "base/error.h"

namespace qv {

namespace fs = std::filesystem;

bool path_exists(const fs::path& path) {
    std::error_code ignored;
    return fs::exists(path, ignored);
}

fs::path canonical_or_unchanged(const fs::path& path) {
    std::error_code error;
    const fs::path resolved = fs::canonical(path, error);
    return error ? path : resolved;
}

void create_directory_tree(const fs::path& path) {
    std::error_code error;
    fs::create_directories(path, error);
    if (error) throw Error(system_error_text(error.value()));
}

std::vector<std::string> subdirectory_names(const fs::path& path) {
    std::vector<std::string> names;
    std::error_code error;
    for (fs::directory_iterator entry(path, error), end; entry != end; entry.increment(error)) {
        if (fs::is_directory(entry->symlink_status(error))) {
            names.push_back(entry->path().filename());
        }
    }
    std::ranges::sort(names);
    return names;
}

}  // namespace qv
