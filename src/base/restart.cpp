#include "base/restart.h"

#include <fcntl.h>
#include <spawn.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstdlib>

#include "base/critical_section.h"
#include "base/error.h"
#include "base/file.h"
#include "base/log.h"
#include "base/shell.h"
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

std::string replacement_command() {
    std::string command = "sleep 1 && " + shell_quote(executable_path().string());
    const std::vector<std::string> arguments = process_arguments();
    for (std::size_t i = 1; i < arguments.size(); ++i) command += " " + shell_quote(arguments[i]);
    return command;
}

// Does not wait for the shell.
void spawn_shell(const std::string& command) {
    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    for (const int stream : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO}) {
        posix_spawn_file_actions_addopen(&actions, stream, "/dev/null", O_RDWR, 0);
    }
    const char* const arguments[] = {"bash", "-c", command.c_str(), nullptr};
    const int error = posix_spawnp(nullptr, "bash", &actions, nullptr,
                                   const_cast<char* const*>(arguments), environ);
    posix_spawn_file_actions_destroy(&actions);
    if (error != 0) throw Error(system_error_text(error));
}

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
    ::execv(executable_path().c_str(), pointers.data());
    throw Error("{}: {}", executable_path().string(), system_error_text(errno));
}

void spawn_replacement_and_exit() {
    // Taken first: the replacement must not start while this process still waits to exit.
    const ExitLock lock;
    try {
        spawn_shell(replacement_command());
    } catch (const Error& error) {
        log::error("Failed to spawn replacement process", {{"error", error.what()}});
        exit_process(1);
    }
    log::info("Replacement process spawned, exiting current process");
    exit_process(0);
}

void exit_process(int status) {
    const ExitLock lock;
    std::fflush(nullptr);
    std::_Exit(status);
}

}  // namespace qv
