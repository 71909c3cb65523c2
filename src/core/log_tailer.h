#pragma once

#include <sys/stat.h>

#include <chrono>
#include <cstdint>
#include <filesystem>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>

#include "base/descriptor.h"

namespace qv {

// Follows a log file from its end and returns each appended line once, also when a copy or an
// edited or older text replaces it. A new log is read from its start, a rotated one to its end
// first. Not thread-safe.
class LogTailer {
public:
    LogTailer(std::filesystem::path path, std::chrono::nanoseconds poll_interval);

    // Seeks to the current end of the file. Throws Error when it cannot be opened.
    void start();
    // What start() read of the text before that position, at most 1 MB. Valid until next_line().
    std::string_view previous_text() const {
        return std::string_view(buffer_).substr(0, consumed_);
    }

    // Waits for the next complete line and returns it as valid UTF-8, without its line ending.
    // Returns nothing once a stop is requested and all lines have been read.
    std::optional<std::string> next_line(const std::stop_token& stop = {});

private:
    std::optional<std::string> take_line();
    bool read_more();
    bool follow_replacement();
    std::optional<std::uint64_t> end_of_last_text(std::uint64_t size) const;
    bool is_being_copied(std::uint64_t size, bool is_old_log);
    bool open_file();
    void renew_descriptor();
    bool is_followed(const struct stat& status) const;

    const std::filesystem::path path_;
    const std::chrono::nanoseconds poll_interval_;

    Descriptor file_;
    dev_t device_ = 0;
    ino_t inode_ = 0;
    std::uint64_t position_ = 0;     // file offset of the next read
    bool is_failing_ = false;        // the last read failed
    std::string first_text_;         // the start of the file
    std::string last_text_;          // what was read last, up to the position
    std::uint64_t copied_size_ = 0;  // what was copied of another text, which the game continues
    unsigned polls_after_copy_ = 0;

    std::string buffer_;        // bytes read from the file
    std::size_t consumed_ = 0;  // bytes of the buffer already returned
    bool skips_line_ = false;   // the current line exceeds the length limit
};

}  // namespace qv
