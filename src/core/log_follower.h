#pragma once

#include <sys/stat.h>

#include <chrono>
#include <cstdint>
#include <filesystem>
#include <optional>
#include <stop_token>
#include <string>

#include "base/descriptor.h"

namespace qv {

// Follows a log file from its end and hands out each line that is appended, once. Truncation and
// replacement of the file are noticed; the old file is read to its end first. Belongs to one
// thread.
class LogTailer {
public:
    LogTailer(std::filesystem::path path, std::chrono::nanoseconds poll_interval);

    // Goes to the current end of the file. Throws Error when it cannot be opened.
    void start();

    // Waits for the next complete line and returns it without its line end and as valid UTF-8.
    // Nothing only after a stop request, and then only when all that was written has been read.
    std::optional<std::string> next_line(const std::stop_token& stop = {});

private:
    std::optional<std::string> take_line();
    bool read_more();
    bool follow_replacement();
    bool open_file();
    void renew_descriptor();
    bool is_followed(const struct stat& status) const;

    const std::filesystem::path path_;
    const std::chrono::nanoseconds poll_interval_;

    Descriptor file_;
    dev_t device_ = 0;
    ino_t inode_ = 0;
    std::uint64_t position_ = 0;  // up to which the file was read
    bool is_failing_ = false;     // the latest attempt to read it failed

    std::string buffer_;       // what was read
    std::size_t taken_ = 0;    // of it, what was handed out
    bool skips_line_ = false;  // the line at hand is too long to be one
};

}  // namespace qv
