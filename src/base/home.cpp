#include "base/home.h"

#include <cstdlib>
#include <utility>

#include "base/error.h"
#include "base/text.h"

namespace qv {

std::optional<std::filesystem::path> home_dir() {
    for (const char* variable : {"HOME", "USERPROFILE"}) {
        const char* value = std::getenv(variable);
        if (value != nullptr && value[0] == '/' && is_utf8(value)) return value;
    }
    return std::nullopt;
}

std::filesystem::path require_home_dir() {
    auto home = home_dir();
    if (!home) throw Error("Cannot determine home directory");
    return *std::move(home);
}

}  // namespace qv
