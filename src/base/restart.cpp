#include "base/restart.h"

#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstdlib>

#include "base/critical_section.h"
#include "base/error.h"
#include "base/file.h"
#include "base/interrupt.h"
#include "base/text.h"

namespace qv {
namespace {

std::filesystem::path read_executable_path() {
    std::error_code ignored;
    std::string path = std::filesystem::read_symlink("/proc/self/exe", ignored).string();
    // Another process may have replaced the file between exec and this call.
    constexpr std::string_view replaced = " (deleted)";
    if (path.ends_with(replaced)) path.resize(path.size() - replaced.size());
    return path;
}

const std::filesystem::path path_at_start = read_executable_path();

}  // namespace

const std::filesystem::path& executable_path() {
    return path_at_start;
}

std::vector<std::string> process_arguments() {
    std::string line = read_file("/proc/self/cmdline");  // each argument ends with a NUL
    if (line.ends_with('\0')) line.pop_back();
    std::vector<std::string> arguments;
    for (const std::string_view argument : split(line, '\0')) arguments.emplace_back(argument);
    return arguments;
}

void restart_process() {
    std::vector<std::string> arguments = process_arguments();
    std::vector<char*> pointers;
    for (std::string& argument : arguments) pointers.push_back(argument.data());
    pointers.push_back(nullptr);

    const ExitLock lock;
    std::fflush(nullptr);
    // Libraries open sockets and files without close-on-exec. A database server would keep the
    // transaction, and the locks, of a connection that stays open.
    ::close_range(STDERR_FILENO + 1, ~0U, CLOSE_RANGE_CLOEXEC);
    if (Interrupt::has_arrived()) exit_process(0);  // the new program would not learn of the signal
    ::execv(executable_path().c_str(), pointers.data());
    throw Error("{}: {}", executable_path().string(), system_error_text(errno));
}

void exit_process(int status) {
    const ExitLock lock;
    std::fflush(nullptr);
    std::_Exit(status);
}

}  // namespace qv
