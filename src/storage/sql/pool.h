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
    // Give each writer exclusive access. SQLite locks the whole database for a write, and queueing
    // here avoids its busy errors.
    bool exclusive_writes = false;
    std::chrono::seconds wait{30};  // for a free connection
    std::chrono::seconds idle{600};
    std::chrono::seconds lifetime{1800};
};

// Opens connections on demand and leases them first come, first served.
class Pool {
public:
    using Connect = std::function<std::unique_ptr<Connection>()>;
    using Clock = std::chrono::steady_clock;

    Pool(Connect connect, PoolLimits limits) : connect_(std::move(connect)), limits_(limits) {}

    // A leased connection, returned to the pool on destruction.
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

    // Closes the idle connections and rejects further leases.
    void close();

private:
    struct Waiter {
        Use use;
        bool admitted = false;
        std::condition_variable ready{};
    };

    void enter(Use use);
    void leave();
    Lease::Entry take_idle();
    void close_idle();
    bool can_admit(Use use) const;
    void admit_waiters();

    const Connect connect_;
    const PoolLimits limits_;
    std::mutex mutex_;
    std::deque<Waiter*> waiting_;
    std::deque<Lease::Entry> idle_;  // most recently returned at the back
    std::size_t leased_ = 0;
    bool writing_ = false;
    bool closed_ = false;
};

}  // namespace qv::sql
