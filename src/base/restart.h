#pragma once

#include <filesystem>
#include <string>
#include <vector>

namespace qv {

// The executable's path as it was at program start. After an update the system reports the
// replaced file instead.
const std::filesystem::path& executable_path();

// The command line of this process, the program name first.
std::vector<std::string> process_arguments();

// Waits for running critical sections, then executes the file at executable_path() with the same
// arguments. The process id, standard streams and working directory stay. Throws Error when that
// fails; the process then goes on. After SIGINT or SIGTERM the process ends instead.
[[noreturn]] void restart_process();

// Waits for running critical sections, then ends the process without unwinding other threads.
[[noreturn]] void exit_process(int status);

}  // namespace qv
