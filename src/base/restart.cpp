#include "base/restart.h"

#include <unistd.h>

#include <cerrno>
#include <filesystem>
#include <string>
#include <vector>

#include "base/error.h"
#include "base/file.h"
#include "base/text.h"

namespace qv {

void restart_process() {
    std::string executable = std::filesystem::read_symlink("/proc/self/exe").string();
    // The system's mark for a file that another one has replaced.
    constexpr std::string_view replaced = " (deleted)";
    if (executable.ends_with(replaced)) executable.resize(executable.size() - replaced.size());

    std::string line = read_file("/proc/self/cmdline");  // each argument ends with a NUL
    if (line.ends_with('\0')) line.pop_back();
    std::vector<std::string> arguments;
    for (const std::string_view argument : split(line, '\0')) arguments.emplace_back(argument);

    std::vector<char*> pointers;
    for (std::string& argument : arguments) pointers.push_back(argument.data());
    pointers.push_back(nullptr);
    ::execv(executable.c_str(), pointers.data());
    throw Error("{}: {}", executable, system_error_text(errno));
}

}  // namespace qv
