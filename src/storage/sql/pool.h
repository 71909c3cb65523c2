#pragma once

#include <chrono>
#include <condition_variable>
#include <cstddef>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <utility>
#include <vector>

#include "storage/sql/connection.h"

namespace qv::sql {

enum class Use { Read, Write };

struct PoolLimits {
    std::size_t connections = 5;
    // One writer at a time, and no reader beside it: SQLite lets nobody else in while it writes,
    // and whoever waits here in line never meets its lock.
    bool writers_alone = false;
    std::chrono::seconds wait{30};  // for a free connection
    std::chrono::seconds idle{600};
    std::chrono::seconds life{1800};
};

// Opens connections as they are needed and lends them in the order in which they were asked for.
class Pool {
public:
    using Connect = std::function<std::unique_ptr<Connection>()>;
    using Clock = std::chrono::steady_clock;

    Pool(Connect connect, PoolLimits limits) : connect_(std::move(connect)), limits_(limits) {}

    // A borrowed connection; it goes back when the object is gone.
    class Lease {
    public:
        Lease(Pool& pool, Use use);
        ~Lease();
        Lease(const Lease&) = delete;
        Lease& operator=(const Lease&) = delete;
        Connection& operator*() const { return *entry_.connection; }

    private:
        friend class Pool;
        struct Entry {
            std::unique_ptr<Connection> connection;
            Clock::time_point opened;
            Clock::time_point returned;
        };
        Pool& pool_;
        Use use_;
        Entry entry_;
    };

    // Closes what is idle and refuses further leases.
    void close();

private:
    struct Waiter {
        Use use;
        bool admitted = false;
        std::condition_variable turn{};
    };

    void enter(Use use);
    void leave();
    Lease::Entry take_idle();
    bool has_room(Use use) const;
    void admit_waiters();

    const Connect connect_;
    const PoolLimits limits_;
    std::mutex mutex_;
    std::deque<Waiter*> waiting_;
    std::deque<Lease::Entry> idle_;  // the latest returned last
    std::size_t lent_ = 0;
    bool writing_ = false;
    bool closed_ = false;
};

}  // namespace qv::sql
