#pragma once

#include <sys/types.h>

#include <chrono>
#include <cstdint>
#include <filesystem>
#include <optional>
#include <stop_token>
#include <string>

namespace qv {

// Follows a log file from its end and hands out each line that is appended, once. Truncation and
// replacement of the file are noticed; the old file is read to its end first. Belongs to one
// thread.
class LogTailer {
public:
    LogTailer(std::filesystem::path path, std::chrono::nanoseconds poll_interval);
    ~LogTailer();
    LogTailer(const LogTailer&) = delete;
    LogTailer& operator=(const LogTailer&) = delete;

    // Goes to the current end of the file. Throws Error when it cannot be opened.
    void start();

    // Waits for the next complete line and returns it without its line end and as valid UTF-8.
    // Nothing only after a stop request.
    std::optional<std::string> next_line(const std::stop_token& stop = {});
};

}  // namespace qv
