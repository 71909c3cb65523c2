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
// New logs of a server can begin with the same lines, but not with as many as this.
constexpr std::size_t compared_size = 16 * 1024;

std::string read_text(const Descriptor& file, std::uint64_t begin, std::size_t length) {
    std::string text(length, '\0');
    const ssize_t size = ::pread(file.get(), text.data(), length, begin);
    text.resize(size > 0 ? size : 0);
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

bool LogTailer::read_more() {
    const std::size_t kept = buffer_.size();
    buffer_.resize(kept + chunk_size);
    const ssize_t size = ::pread(file_.get(), buffer_.data() + kept, chunk_size, position_);
    const int error = errno;
    buffer_.resize(kept + (size > 0 ? size : 0));
    if (size > 0) {
        position_ += size;
        last_text_.append(buffer_, kept);
        if (last_text_.size() > 2 * previous_text_size) last_text_.erase(0, previous_text_size);
        if (first_text_.size() < compared_size) first_text_ = read_text(file_, 0, compared_size);
    }
    const bool failed_before = std::exchange(is_failing_, size < 0);
    if (is_failing_) {
        if (!failed_before) {
            log::warn("Error reading log file — will retry", {{"error", system_error_text(error)}});
        }
        renew_descriptor();
    }
    return size > 0;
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

// The same file has become shorter. A copy that is still being written has nothing new, but an
// editor may have saved an older text, which new lines follow.
bool LogTailer::follow_older_text() {
    const std::uint64_t begin = position_ - last_text_.size();
    const std::string text = read_text(file_, begin, last_text_.size());
    const std::size_t known = std::ranges::mismatch(text, last_text_).in1 - text.begin();
    if (known == text.size()) return false;
    last_text_.resize(text.substr(0, known).rfind('\n') + 1);  // npos + 1 is 0
    position_ = begin + last_text_.size();
    buffer_.clear();
    skips_line_ = false;
    return true;
}

// Called at the end of the file. Reopens the log if it was replaced or truncated, and returns
// whether there may be more to read. Downloads and editors write a copy of the log, which is
// followed from the same position: from its start, every command in it would be repeated.
bool LogTailer::follow_replacement() {
    struct stat status{};
    if (::stat(path_.c_str(), &status) != 0) return false;
    const std::uint64_t size = status.st_size;
    const bool same_file = is_followed(status);
    if (same_file && size >= position_) return false;
    if (!same_file) {
        // Rotation creates the new file before the game server closes the old one.
        if (size == 0) return false;
        if (read_more()) return true;
    }
    const Descriptor file(::open(path_.c_str(), O_RDONLY | O_CLOEXEC));
    const std::string start = read_text(file, 0, first_text_.size());
    if (same_file && first_text_.starts_with(start)) return follow_older_text();
    if (start == first_text_) return open_file();
    log::warn("Log file truncated/rotated — reopening",
              {{"old_pos", position_}, {"new_size", size}});
    if (!open_file()) return false;
    position_ = 0;
    first_text_.clear();
    last_text_.clear();
    buffer_.clear();
    consumed_ = 0;
    skips_line_ = false;
    log::info("Log file re-opened after rotation", {{"path", path_.string()}});
    return true;
}

}  // namespace qv
