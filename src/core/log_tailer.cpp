#include "core/log_tailer.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <string_view>
#include <utility>

#include "base/error.h"
#include "base/log.h"
#include "base/text.h"
#include "base/thread.h"
#include "core/typed_passwords.h"

namespace qv {

namespace {

constexpr std::size_t chunk_size = 64 * 1024;
constexpr std::size_t max_line_length = 64 * 1024;
constexpr std::size_t previous_text_size = 1024 * 1024;
// Two logs of a server can begin with the same lines, but hardly with as many as this.
constexpr std::size_t compared_size = 8 * 1024;
// What grows by more than this at a poll counts as being copied, not written by the game.
constexpr std::size_t written_per_poll = 4 * 1024;
constexpr unsigned min_polls_after_copy = 30;

// Returns nothing, and sets errno, when the file cannot be read.
std::optional<std::string> read_text(const Descriptor& file, std::uint64_t begin,
                                     std::size_t length) {
    std::string text(length, '\0');
    const ssize_t size = ::pread(file.get(), text.data(), length, begin);
    if (size < 0) return std::nullopt;
    text.resize(size);
    return text;
}

}  // namespace

LogTailer::LogTailer(std::filesystem::path path, std::chrono::nanoseconds poll_interval)
    : path_(std::move(path)), poll_interval_(poll_interval) {}

// Opens the file at the path. On failure the current file stays open.
bool LogTailer::open_file() {
    Descriptor file(::open(path_.c_str(), O_RDONLY | O_CLOEXEC));
    struct stat status{};
    if (!file || ::fstat(file.get(), &status) != 0) return false;
    if (S_ISDIR(status.st_mode)) {
        errno = EISDIR;
        return false;
    }
    file_ = std::move(file);
    device_ = status.st_dev;
    inode_ = status.st_ino;
    return true;
}

void LogTailer::start() {
    if (!open_file()) throw Error(system_error_text(errno));
    const off_t size = ::lseek(file_.get(), 0, SEEK_END);
    if (size < 0) throw Error(system_error_text(errno));
    const auto end = static_cast<std::uint64_t>(size);

    // Find the start of an incomplete last line, so that it is delivered whole later.
    const std::uint64_t begin = end - std::min(end, std::uint64_t{previous_text_size});
    position_ = begin;
    while (position_ < end && read_more()) {
    }
    consumed_ = end == begin ? 0 : buffer_.rfind('\n', end - begin - 1) + 1;  // npos + 1 is 0
    skips_line_ = consumed_ == 0 && begin > 0;
    log::info("Log tailer started at EOF", {{"path", path_.string()}, {"position", end}});
}

std::optional<std::string> LogTailer::next_line(const std::stop_token& stop) {
    while (true) {
        if (std::optional<std::string> line = take_line()) return line;
        if (file_ && (read_more() || follow_replacement())) continue;
        if (!file_ && open_file()) {
            log::info("Log file re-opened after rotation", {{"path", path_.string()}});
            continue;
        }
        if (!sleep_for(poll_interval_, stop)) return std::nullopt;
    }
}

// The next complete line in the buffer.
std::optional<std::string> LogTailer::take_line() {
    while (true) {
        const std::size_t end = buffer_.find('\n', consumed_);
        if (end == std::string::npos) break;
        std::string_view line = std::string_view(buffer_).substr(consumed_, end - consumed_);
        consumed_ = end + 1;
        if (std::exchange(skips_line_, false)) continue;
        while (line.ends_with('\r')) line.remove_suffix(1);
        if (line.empty()) continue;
        if (log::enabled(log::Level::debug)) {
            log::debug("Tailed line", {{"line", log_line_without_password(line)}});
        }
        return repair_utf8(line);
    }
    buffer_.erase(0, std::exchange(consumed_, 0));
    if (buffer_.size() > max_line_length) {
        if (!skips_line_) log::warn("Log line too long, skipped", {{"path", path_.string()}});
        buffer_.clear();
        skips_line_ = true;
    }
    return std::nullopt;
}

// Reads on, unless the text before has changed.
bool LogTailer::read_more() {
    const std::size_t known = last_text_.size();
    const auto text = read_text(file_, position_ - known, known + chunk_size);
    const int error = errno;
    const bool failed_before = std::exchange(is_failing_, !text);
    if (is_failing_) {
        if (!failed_before) {
            log::warn("Error reading log file — will retry", {{"error", system_error_text(error)}});
        }
        renew_descriptor();
        return false;
    }
    if (text->size() <= known || !text->starts_with(last_text_)) return false;
    buffer_.append(*text, known);
    position_ += text->size() - known;
    last_text_ = text->substr(text->size() - std::min(text->size(), compared_size));
    copied_size_ = 0;
    polls_after_copy_ = 0;
    if (first_text_.size() < compared_size) {
        first_text_ = read_text(file_, 0, compared_size).value_or("");
    }
    return true;
}

// After an outage of a network file system, an open descriptor stays unusable.
void LogTailer::renew_descriptor() {
    Descriptor file(::open(path_.c_str(), O_RDONLY | O_CLOEXEC));
    struct stat status{};
    if (file && ::fstat(file.get(), &status) == 0 && is_followed(status)) file_ = std::move(file);
}

bool LogTailer::is_followed(const struct stat& status) const {
    return status.st_dev == device_ && status.st_ino == inode_;
}

// Where the text that was read last ends in an edited or shortened log.
std::optional<std::uint64_t> LogTailer::end_of_last_text(std::uint64_t size) const {
    if (last_text_.size() < compared_size) return std::nullopt;  // too little to find it elsewhere
    const std::uint64_t begin = size - std::min(size, std::uint64_t{previous_text_size});
    const std::string end = read_text(file_, begin, previous_text_size).value_or("");
    const std::size_t found = end.rfind(last_text_);
    if (found == end.npos) return std::nullopt;
    return begin + found + last_text_.size();
}

// Called at each poll while the file has another text than the one read last.
bool LogTailer::is_being_copied(std::uint64_t size, bool is_old_log) {
    // Where the game writes whole lines, a part of one belongs to a copy.
    const auto is_partial = [&](std::uint64_t end) {
        return last_text_.ends_with('\n') && read_text(file_, end - 1, 1) != "\n";
    };
    polls_after_copy_ = size == copied_size_ ? 0 : polls_after_copy_ + 1;
    if (size < copied_size_ || size > copied_size_ + written_per_poll * polls_after_copy_ ||
        (is_old_log && (copied_size_ == 0 || is_partial(copied_size_)))) {
        copied_size_ = size;
        polls_after_copy_ = 0;
        return true;
    }
    return is_old_log && (polls_after_copy_ < min_polls_after_copy || is_partial(size));
}

// Called when nothing follows the text that was read last. Returns whether there may be more to
// read in another file, or in another text of the same file.
bool LogTailer::follow_replacement() {
    struct stat status{};
    // Rotation creates the new file before the game server closes the old one.
    if (::stat(path_.c_str(), &status) != 0 || status.st_size == 0) return false;
    const std::uint64_t size = status.st_size;
    const bool is_new_file = !is_followed(status);
    if (is_new_file) {
        if (read_more()) return true;
        if (!open_file()) return false;
    }
    const std::size_t length = last_text_.size();
    if (length > 0 && read_text(file_, position_ - length, length) == last_text_)
        return is_new_file;

    const auto start = read_text(file_, 0, compared_size);
    if (!start) return false;
    // A copy, an edited log or an older one. Read from its start, every command in it would be
    // repeated.
    const bool is_old_log = first_text_.starts_with(*start);
    if (is_being_copied(size, is_old_log)) return false;
    first_text_ = *start;
    if (const auto end = end_of_last_text(size)) {
        position_ = *end;
        return true;
    }
    log::warn("Log file truncated/rotated — reopening",
              {{"old_pos", position_}, {"new_size", size}});
    position_ = is_old_log ? copied_size_ : 0;
    const std::size_t known = std::min(position_, std::uint64_t{compared_size});
    last_text_ = read_text(file_, position_ - known, known).value_or("");
    buffer_.clear();
    consumed_ = 0;
    skips_line_ = !last_text_.empty() && !last_text_.ends_with('\n');
    log::info("Log file re-opened after rotation", {{"path", path_.string()}});
    return true;
}

}  // namespace qv
