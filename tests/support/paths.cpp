#include "support/paths.h"

#include <cstdlib>

namespace qv::test {

std::string source_dir() {
    return QV_SOURCE_DIR;
}

std::string build_dir() {
    return QV_BUILD_DIR;
}

std::string quorvane_executable() {
    const char* other = std::getenv("QV_EXECUTABLE");
    return other != nullptr ? other : build_dir() + "/quorvane";
}

}  // namespace qv::test
