#include "support/paths.h"

namespace qv::test {

std::string source_dir() {
    return QV_SOURCE_DIR;
}

std::string build_dir() {
    return QV_BUILD_DIR;
}

std::string quorvane_executable() {
    return build_dir() + "/quorvane";
}

}  // namespace qv::test
