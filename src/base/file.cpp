#include "base/file.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <cerrno>
#include <cstdlib>
#include <optional>

#include "base/critical_section.h"
#include "base/descriptor.h"
#include "base/error.h"
#include "base/random.h"

namespace qv {
namespace {

[[noreturn]] void fail(int error_number = errno) {
    throw Error(system_error_text(error_number));
}

// The file that a path leads to in the end; the last link may lead to a file that is yet to come.
std::filesystem::path follow_links(std::filesystem::path path) {
    for (int links = 0; links < 40; ++links) {
        std::error_code error;
        const std::filesystem::path target = std::filesystem::read_symlink(path, error);
        if (error) return path;
        path = path.parent_path() / target;
    }
    fail(ELOOP);
}

// Gives the new file the owner of the old one. Who may not give files away keeps at least its
// group, without which others would lose their access.
void take_owner(int file, const struct stat& old) {
    if (fchown(file, old.st_uid, old.st_gid) == 0) return;
    if (errno != EPERM || fchown(file, static_cast<uid_t>(-1), old.st_gid) != 0) fail();
}

// A file under a passing name, removed again unless it is renamed.
class NewFile {
public:
    explicit NewFile(const std::filesystem::path& folder)
        : path_(folder / (".qv-" + random_text(12))),
          file_(open(path_.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600)) {
        if (!file_) fail();
    }
    ~NewFile() {
        if (!path_.empty()) unlink(path_.c_str());
    }
    NewFile(const NewFile&) = delete;
    NewFile& operator=(const NewFile&) = delete;

    int get() const { return file_.get(); }

    void rename_to(const std::filesystem::path& target) {
        if (rename(path_.c_str(), target.c_str()) != 0) fail();
        path_.clear();
    }

private:
    std::filesystem::path path_;
    Descriptor file_;
};

}  // namespace

std::string read_file(const std::filesystem::path& path) {
    const Descriptor file(open(path.c_str(), O_RDONLY | O_CLOEXEC));
    if (!file) fail();
    struct stat facts;
    if (fstat(file.get(), &facts) != 0) fail();

    // One byte more than the size tells the end of an ordinary file in the first read; others,
    // such as those of /proc, say nothing of their size.
    std::string text(static_cast<std::size_t>(facts.st_size) + 1, '\0');
    std::size_t filled = 0;
    for (;;) {
        const ssize_t count = read(file.get(), text.data() + filled, text.size() - filled);
        if (count < 0 && errno == EINTR) continue;
        if (count < 0) fail();
        if (count == 0) break;
        filled += static_cast<std::size_t>(count);
        if (filled == text.size()) text.resize(text.size() + 64 * 1024);
    }
    text.resize(filled);
    return text;
}

void write_all(int file, std::string_view text) {
    while (!text.empty()) {
        const ssize_t written = write(file, text.data(), text.size());
        if (written < 0) {
            if (errno == EINTR) continue;
            fail();
        }
        text.remove_prefix(static_cast<std::size_t>(written));
    }
}

std::optional<std::string> try_read_file(const std::filesystem::path& path) {
    try {
        return read_file(path);
    } catch (const Error&) {
        return std::nullopt;
    }
}

void replace_file(const std::filesystem::path& path, std::string_view text, int mode) {
    const CriticalSection critical;
    const std::filesystem::path target = follow_links(path);
    const std::filesystem::path folder = target.has_parent_path() ? target.parent_path() : ".";

    struct stat old;
    const bool exists = stat(target.c_str(), &old) == 0;
    if (exists && S_ISDIR(old.st_mode)) fail(EISDIR);
    if (exists && !S_ISREG(old.st_mode)) fail(EINVAL);  // a device or pipe must stay one

    NewFile file(folder);
    if (exists) take_owner(file.get(), old);
    if (fchmod(file.get(), exists ? old.st_mode & 07777 : static_cast<mode_t>(mode)) != 0) fail();
    write_all(file.get(), text);
    if (fsync(file.get()) != 0) fail();
    file.rename_to(target);

    // The new name lasts through a power cut only with its folder. The file is in place already,
    // so a folder that cannot be forced to disk is no failure.
    const Descriptor opened_folder(open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    if (opened_folder) fsync(opened_folder.get());
}

void replace_private_file(const std::filesystem::path& path, std::string_view text) {
    if (std::error_code ignored; std::filesystem::is_regular_file(path, ignored)) {
        if (chmod(path.c_str(), 0600) != 0) throw Error(system_error_text(errno));
    }
    replace_file(path, text, 0600);
}

std::filesystem::path expand_home(std::string_view path) {
    if (!path.starts_with("~/")) return path;
    const char* home = std::getenv("HOME");
    if (!home) home = std::getenv("USERPROFILE");
    if (!home) return path;
    return std::filesystem::path(home) / path.substr(2);
}

}  // namespace qv
