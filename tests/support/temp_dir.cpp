#include "support/temp_dir.h"

#include <signal.h>
#include <stdlib.h>
#include <unistd.h>

#include <cerrno>
#include <system_error>

#include "base/error.h"
#include "base/text.h"

namespace qv::test {

namespace fs = std::filesystem;

namespace {

constexpr std::string_view prefix = "quorvane-test-";  // then the process, "-" and six characters

bool is_abandoned(std::string_view name) {
    if (!name.starts_with(prefix)) return false;
    name.remove_prefix(prefix.size());
    const auto process = parse_number<pid_t>(name.substr(0, name.find('-')));
    return process && ::kill(*process, 0) != 0 && errno == ESRCH;
}

void remove_abandoned() {
    std::error_code ignored;
    for (const fs::directory_entry& entry :
         fs::directory_iterator(fs::temp_directory_path(), ignored)) {
        if (is_abandoned(entry.path().filename().string())) fs::remove_all(entry.path(), ignored);
    }
}

}  // namespace

TempDir::TempDir() {
    remove_abandoned();
    std::string pattern =
        fs::temp_directory_path() / fmt::format("{}{}-XXXXXX", prefix, ::getpid());
    if (!::mkdtemp(pattern.data())) throw Error("{}: {}", pattern, system_error_text(errno));
    path_ = pattern;
}

TempDir::~TempDir() {
    std::error_code ignored;
    fs::remove_all(path_, ignored);
}

}  // namespace qv::test
