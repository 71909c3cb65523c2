#include "base/directory_lock.h"

#include <fcntl.h>
#include <sys/file.h>

#include <cerrno>

#include "base/error.h"
#include "base/thread.h"

namespace qv {

Descriptor lock_directory(const std::filesystem::path& directory, const std::stop_token& stop) {
    Descriptor lock(::open(directory.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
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

}  // namespace qv
