#pragma once

#include <condition_variable>
#include <exception>
#include <functional>
#include <mutex>
#include <vector>

#include "storage/sql/pool.h"

namespace qv::sql {

// Lets concurrent writers share one transaction, so that they wait for the disk once and not once
// each. The writes that arrive during a commit form the next group. Thread-safe.
class GroupCommit {
public:
    using Work = std::function<void(Connection&)>;

    explicit GroupCommit(Pool& pool) : pool_(pool) {}

    // Returns when the work is committed; it may run on another caller's thread. If it throws, its
    // writes alone are rolled back and the exception is rethrown here. Throws StorageError when the
    // group's transaction fails.
    void run(const Work& work);

private:
    struct Job {
        const Work& work;
        std::exception_ptr error = {};
        bool done = false;  // guarded by the mutex
    };

    void commit(const std::vector<Job*>& group) noexcept;

    Pool& pool_;
    std::mutex mutex_;  // guards all that follows
    std::condition_variable group_done_;
    std::vector<Job*> waiting_;  // on the stacks of run()
    bool committing_ = false;
};

}  // namespace qv::sql
