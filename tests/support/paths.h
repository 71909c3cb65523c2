#pragma once

#include <string>

namespace qv::test {

std::string source_dir();
std::string build_dir();

// The quorvane executable of this build, unless the environment variable QV_EXECUTABLE names
// another. A test that runs it says EXECUTABLE in its qv_test().
std::string quorvane_executable();

}  // namespace qv::test
