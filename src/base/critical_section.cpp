#include "base/critical_section.h"

#include <condition_variable>
#include <mutex>

namespace qv {
namespace {

std::mutex mutex;
std::condition_variable_any changed;
int sections = 0;           // of all threads
int delaying_sections = 0;  // without those of loops that began during an exit's wait
int exit_locks = 0;
int waiting_exits = 0;
thread_local int own_sections = 0;
thread_local int own_exit_locks = 0;

}  // namespace

CriticalSection::CriticalSection(Priority priority) {
    std::unique_lock lock(mutex);
    const auto yields_to_exit = [&] {
        return priority == Priority::BelowExit && waiting_exits > 0;
    };
    changed.wait(lock, [&] {
        return exit_locks == own_exit_locks && !(yields_to_exit() && delaying_sections == 0);
    });
    ++sections;
    delays_exit_ = !yields_to_exit();
    if (delays_exit_) ++delaying_sections;
    ++own_sections;
}

CriticalSection::~CriticalSection() {
    const std::lock_guard lock(mutex);
    --sections;
    if (delays_exit_) --delaying_sections;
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

bool is_exit_pending() {
    const std::lock_guard lock(mutex);
    return waiting_exits > 0;
}

}  // namespace qv
