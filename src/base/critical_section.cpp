#include "base/critical_section.h"

#include <condition_variable>
#include <mutex>

namespace qv {
namespace {

std::mutex mutex;
std::condition_variable_any changed;
int sections = 0;  // of all threads
int exit_locks = 0;
int waiting_exits = 0;
thread_local int own_sections = 0;
thread_local int own_exit_locks = 0;

// While a section runs, others may begin: its thread may be waiting for them.
bool can_begin_section() {
    if (own_exit_locks > 0) return true;
    return exit_locks == 0 && (waiting_exits == 0 || sections > 0);
}

}  // namespace

CriticalSection::CriticalSection() {
    std::unique_lock lock(mutex);
    changed.wait(lock, can_begin_section);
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
    ++waiting_exits;
    changed.wait(lock, [] { return sections == own_sections && exit_locks == own_exit_locks; });
    --waiting_exits;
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
    ++waiting_exits;
    changed.wait(lock, stop, [] { return sections == own_sections; });
    --waiting_exits;
    changed.notify_all();
    return !stop.stop_requested();
}

}  // namespace qv
