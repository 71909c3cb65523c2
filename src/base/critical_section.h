#pragma once

#include <stop_token>

namespace qv {

// Marks work that exit_process() and restart_process() must not interrupt: a file replacement, an
// installation, a hub action, a fix job. Sections may nest and overlap. Each ends on the thread
// that began it.
class CriticalSection {
public:
    // BelowExit is for loops, which could otherwise keep an exit waiting forever. Another section
    // must not wait for their work, for example until a chat line is stored.
    enum class Priority { AboveExit, BelowExit };

    // Waits while another thread holds an ExitLock. With BelowExit, also lets a waiting exit go
    // first, unless that must still wait for a section above it, such as a download, or for one
    // that began earlier, such as a slow request.
    explicit CriticalSection(Priority priority = Priority::AboveExit);
    ~CriticalSection();
    CriticalSection(const CriticalSection&) = delete;
    CriticalSection& operator=(const CriticalSection&) = delete;

private:
    bool delays_exit_;
};

// Waits until no other thread is in a critical section, and keeps new ones from starting.
class ExitLock {
public:
    ExitLock();
    ~ExitLock();
    ExitLock(const ExitLock&) = delete;
    ExitLock& operator=(const ExitLock&) = delete;
};

// Waits until no other thread is in a critical section; false after a stop request. Call it before
// a restart that a shutdown should cancel: the restart's own wait cannot be interrupted.
bool wait_for_critical_sections(const std::stop_token& stop);

// Whether a thread waits for the critical sections to end. Work that can be continued after a
// restart should then be saved.
bool is_exit_pending();

}  // namespace qv
