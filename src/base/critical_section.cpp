#include "base/critical_section.h"

#include <condition_variable>
#include <mutex>

namespace qv {
namespace {

std::mutex mutex;
std::condition_variable_any changed;
int sections = 0;  // of all threads
int exit_locks = 0;
thread_local int own_sections = 0;
thread_local int own_exit_locks = 0;

}  // namespace

CriticalSection::CriticalSection() {
    std::unique_lock lock(mutex);
    changed.wait(lock, [] { return exit_locks == own_exit_locks; });
    ++sections;
    ++own_sections;
}

CriticalSection::~CriticalSection() {
    const std::lock_guard lock(mutex);
    --sections;
    --own_sections;
    changed.notify_all();
}

ExitLock::ExitLock() {
    std::unique_lock lock(mutex);
    changed.wait(lock, [] { return sections == own_sections && exit_locks == own_exit_locks; });
    ++exit_locks;
    ++own_exit_locks;
}

ExitLock::~ExitLock() {
    const std::lock_guard lock(mutex);
    --exit_locks;
    --own_exit_locks;
    changed.notify_all();
}

bool wait_for_critical_sections(const std::stop_token& stop) {
    std::unique_lock lock(mutex);
    changed.wait(lock, stop, [] { return sections == own_sections; });
    return !stop.stop_requested();
}

}  // namespace qv
