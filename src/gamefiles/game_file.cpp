#include "gamefiles/game_file.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>

#include <cerrno>

#include "base/critical_section.h"
#include "base/descriptor.h"
#include "base/error.h"
#include "base/file.h"
#include "base/text.h"
#include "gamefiles/paths.h"

namespace qv::gamefiles {
namespace {

namespace fs = std::filesystem;

[[noreturn]] void fail(int error_number = errno) {
    throw Error(system_error_text(error_number));
}

// Opening a pipe would block, and a device may never end.
void require_regular(const struct stat& status) {
    if (!S_ISREG(status.st_mode)) fail(S_ISDIR(status.st_mode) ? EISDIR : EINVAL);
}

bool is_writable(const fs::path& path) {
    return faccessat(AT_FDCWD, path.c_str(), W_OK, AT_EACCESS) == 0;
}

bool can_keep_owner(const struct stat& status) {
    return geteuid() == 0 || (status.st_uid == geteuid() &&
                              (status.st_gid == getegid() || group_member(status.st_gid) != 0));
}

void write_in_place(const fs::path& path, std::string_view text) {
    const CriticalSection critical;
    const Descriptor file(open(path.c_str(), O_WRONLY | O_CLOEXEC));
    if (!file) fail();
    flock(file.get(), LOCK_EX);  // keeps two saves from mixing, where the file system has locks

    // Reserving the space first leaves the old content intact on a full disk.
    const auto size = static_cast<off_t>(text.size());
    if (fallocate(file.get(), FALLOC_FL_KEEP_SIZE, 0, size) != 0 &&
        (errno == ENOSPC || errno == EDQUOT)) {
        fail();
    }
    write_all(file.get(), text);
    if (ftruncate(file.get(), size) != 0 || fsync(file.get()) != 0) fail();
}

}  // namespace

std::string read_game_file(const fs::path& path) {
    reject_nul(path);
    struct stat status;
    if (stat(path.c_str(), &status) != 0) fail();
    require_regular(status);
    std::string text = read_file(path);
    if (!is_utf8(text)) throw Error("stream did not contain valid UTF-8");
    return text;
}

void write_game_file(const fs::path& path, std::string_view text, IfMissing if_missing) {
    const fs::path target = resolve_target(path);
    struct stat status;
    if (stat(target.c_str(), &status) != 0) {
        if (errno != ENOENT || if_missing == IfMissing::fail) fail();
        return replace_file(target, text);
    }

    require_regular(status);
    if (!is_writable(target)) fail();
    if (is_writable(target.parent_path()) && can_keep_owner(status)) {
        replace_file(target, text);
    } else {
        write_in_place(target, text);
    }
}

}  // namespace qv::gamefiles
