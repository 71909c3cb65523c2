#pragma once

#include <chrono>
#include <cstddef>
#include <filesystem>
#include <functional>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

namespace qv {

struct ProcessResult {
    // The exit status, or 128 plus the signal that ended the process.
    int status = -1;
    bool timed_out = false;
    std::string output;
    std::string errors;
};

struct ProcessOptions {
    std::string input = {};
    std::filesystem::path directory = {};       // empty: the caller's
    std::vector<std::string> environment = {};  // added "NAME=value" entries
    std::chrono::milliseconds timeout = std::chrono::seconds(60);
    std::size_t output_limit = 16 * 1024 * 1024;  // for output and errors each; the rest is dropped
    // Called on the calling thread with each chunk of output.
    std::function<void(std::string_view)> on_output = {};
    std::stop_token stop = {};  // a request ends the process like the time-out does
    bool merge_errors = false;  // standard error goes to `output` too
    // If not zero, a timeout or stop sends SIGTERM first, and SIGKILL only after this long.
    std::chrono::milliseconds termination_grace = {};
};

// Runs a program with its arguments as they are (no shell), waits for it and returns what it
// printed. It inherits no descriptor but its three standard ones. At the time-out it and the
// processes it started are killed; what it leaves running when it ends by itself goes on, and is
// not waited for. Throws Error when the program cannot be started. From the first call on this
// process ignores SIGPIPE.
ProcessResult run_process(const std::vector<std::string>& arguments, ProcessOptions options = {});

}  // namespace qv
