#include "base/interrupt.h"

#include <semaphore.h>

#include <atomic>
#include <cerrno>
#include <csignal>

#include "base/error.h"

namespace qv {
namespace {

// Posting a semaphore is one of the few things that a signal handler may do.
struct Semaphore {
    Semaphore() { ::sem_init(&semaphore, 0, 0); }
    void post() { ::sem_post(&semaphore); }

    sem_t semaphore;
} interrupted;

std::atomic<bool> signal_received = false;

void on_signal(int) {
    const int saved_errno = errno;
    signal_received = true;
    interrupted.post();
    errno = saved_errno;
}

}  // namespace

Interrupt::Interrupt() {
    struct sigaction action{};
    action.sa_handler = on_signal;
    action.sa_flags = SA_RESTART;
    for (const int signal : {SIGINT, SIGTERM}) {
        if (::sigaction(signal, &action, nullptr) != 0) throw Error(system_error_text(errno));
    }
}

void Interrupt::wait(const std::stop_token& stop) const {
    const std::stop_callback on_stop(stop, [] { interrupted.post(); });
    while (::sem_wait(&interrupted.semaphore) != 0) {
        if (errno != EINTR) throw Error(system_error_text(errno));
    }
}

bool Interrupt::has_arrived() {
    return signal_received;
}

}  // namespace qv
