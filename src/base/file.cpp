#include "base/file.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <cerrno>
#include <optional>

#include "base/critical_section.h"
#include "base/descriptor.h"
#include "base/error.h"
#include "base/home.h"
#include "base/temporary_file.h"

namespace qv {
namespace {

[[noreturn]] void fail(int error_number = errno) {
    throw Error(system_error_text(error_number));
}

// Resolves symbolic links; the final target need not exist.
std::filesystem::path follow_links(std::filesystem::path path) {
    for (int links = 0; links < 40; ++links) {
        std::error_code error;
        const std::filesystem::path target = std::filesystem::read_symlink(path, error);
        if (error) return path;
        path = path.parent_path() / target;
    }
    fail(ELOOP);
}

// Gives the new file the old one's owner. Without the privilege for that it keeps at least the
// group, so that others do not lose access.
void take_owner(int file, const struct stat& old) {
    if (fchown(file, old.st_uid, old.st_gid) == 0) return;
    if (errno != EPERM || fchown(file, static_cast<uid_t>(-1), old.st_gid) != 0) fail();
}

}  // namespace

std::string read_file(const std::filesystem::path& path) {
    const Descriptor file(open(path.c_str(), O_RDONLY | O_CLOEXEC));
    if (!file) fail();
    struct stat status;
    if (fstat(file.get(), &status) != 0) fail();

    // The extra byte detects the end of a regular file without growing the buffer. Files in /proc
    // report no size.
    std::string text(static_cast<std::size_t>(status.st_size) + 1, '\0');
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

    struct stat old;
    const bool exists = stat(target.c_str(), &old) == 0;
    if (exists && S_ISDIR(old.st_mode)) fail(EISDIR);
    if (exists && !S_ISREG(old.st_mode)) fail(EINVAL);  // a device or pipe must stay one

    auto file = TemporaryFile::in(target.parent_path());
    if (exists) take_owner(file.descriptor(), old);
    file.write(text);
    file.finish(exists ? static_cast<int>(old.st_mode & 07777) : mode);
    file.rename_to(target);
}

void replace_private_file(const std::filesystem::path& path, std::string_view text) {
    if (std::error_code ignored; std::filesystem::is_regular_file(path, ignored)) {
        if (chmod(path.c_str(), 0600) != 0) throw Error(system_error_text(errno));
    }
    replace_file(path, text, 0600);
}

std::filesystem::path expand_home(std::string_view path) {
    if (path != "~" && !path.starts_with("~/")) return path;
    const auto home = home_dir();
    if (!home) return path;
    return path == "~" ? *home : *home / path.substr(2);
}

}  // namespace qv
