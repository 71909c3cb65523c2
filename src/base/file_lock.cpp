#include "base/file_lock.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>

#include <cerrno>

#include "base/error.h"
#include "base/thread.h"

namespace qv {
namespace {

Descriptor lock(const std::filesystem::path& path, const std::stop_token& stop) {
    // An exclusive lock on NFS needs write access, which a directory refuses.
    Descriptor lock(::open(path.c_str(), O_RDWR | O_CLOEXEC));
    if (!lock) lock = Descriptor(::open(path.c_str(), O_RDONLY | O_CLOEXEC));
    if (!lock) throw Error(system_error_text(errno));

    // A blocking flock cannot observe the stop token.
    const int operation = stop.stop_possible() ? LOCK_EX | LOCK_NB : LOCK_EX;
    while (::flock(lock.get(), operation) != 0) {
        if (errno != EINTR && errno != EWOULDBLOCK) throw Error(system_error_text(errno));
        if (!sleep_for(std::chrono::milliseconds(50), stop)) {
            throw Error(system_error_text(ECANCELED));
        }
    }
    return lock;
}

}  // namespace

Descriptor lock_for_replacement(const std::filesystem::path& path, const std::stop_token& stop) {
    for (;;) {
        Descriptor descriptor = lock(path, stop);
        // The previous holder may have put another file in its place.
        struct stat locked{};
        struct stat current{};
        if (::fstat(descriptor.get(), &locked) == 0 && ::stat(path.c_str(), &current) == 0 &&
            locked.st_dev == current.st_dev && locked.st_ino == current.st_ino) {
            return descriptor;
        }
    }
}

}  // namespace qv
