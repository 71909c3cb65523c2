#include "base/temporary_file.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <cerrno>
#include <cstdio>
#include <utility>

#include "base/error.h"
#include "base/file.h"
#include "base/random.h"

namespace qv {
namespace {

// A rename survives a power failure only once the directory is synced. The file is in place
// already, so a failure here is not an error.
void sync_parent(const std::filesystem::path& file) {
    const std::filesystem::path parent = file.has_parent_path() ? file.parent_path() : ".";
    const Descriptor directory(::open(parent.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    if (directory) ::fsync(directory.get());
}

}  // namespace

TemporaryFile::TemporaryFile(std::filesystem::path path)
    : path_(std::move(path)),
      file_(::open(path_.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600)) {
    if (!file_) throw Error(system_error_text(errno));
}

TemporaryFile TemporaryFile::in(const std::filesystem::path& directory) {
    return TemporaryFile(directory / (".qv-" + random_text(12)));
}

TemporaryFile::~TemporaryFile() {
    if (!path_.empty()) ::unlink(path_.c_str());
}

void TemporaryFile::write(std::string_view data) {
    write_all(file_.get(), data);
}

void TemporaryFile::finish(int mode) {
    if (::fchmod(file_.get(), static_cast<mode_t>(mode)) != 0 || ::fsync(file_.get()) != 0) {
        throw Error(system_error_text(errno));
    }
    file_.close();
}

void TemporaryFile::rename_to(const std::filesystem::path& target) {
    if (::rename(path_.c_str(), target.c_str()) != 0) throw Error(system_error_text(errno));
    path_.clear();
    sync_parent(target);
}

bool TemporaryFile::rename_if_absent(const std::filesystem::path& target) {
    if (::renameat2(AT_FDCWD, path_.c_str(), AT_FDCWD, target.c_str(), RENAME_NOREPLACE) == 0) {
        path_.clear();
    } else if (errno != EINVAL || ::link(path_.c_str(), target.c_str()) != 0) {
        // The hard link is for file systems without RENAME_NOREPLACE, such as NFS.
        if (errno == EEXIST) return false;
        throw Error(system_error_text(errno));
    }
    sync_parent(target);
    return true;
}

}  // namespace qv
