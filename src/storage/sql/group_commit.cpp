#include "storage/sql/group_commit.h"

#include <utility>

namespace qv::sql {

void GroupCommit::run(const Work& work) {
    Job job{work};
    std::unique_lock lock(mutex_);
    waiting_.push_back(&job);
    group_done_.wait(lock, [&] { return job.done || !committing_; });
    if (!job.done) {
        const std::vector<Job*> group = std::exchange(waiting_, {});
        committing_ = true;
        lock.unlock();
        commit(group);
        lock.lock();
        committing_ = false;
        for (Job* member : group) member->done = true;
        group_done_.notify_all();
    }
    if (job.error) std::rethrow_exception(job.error);
}

void GroupCommit::commit(const std::vector<Job*>& group) noexcept try {
    const Pool::Lease lease(pool_, Use::Write);
    Connection& db = *lease;
    Transaction transaction(db);
    for (Job* job : group) {
        db.execute("SAVEPOINT job");
        try {
            job->work(db);
        } catch (...) {
            job->error = std::current_exception();
            db.execute("ROLLBACK TO job");
        }
        // Fails if an error, such as a full disk, has ended the whole transaction.
        db.execute("RELEASE job");
    }
    transaction.commit();
} catch (...) {
    for (Job* job : group) {
        if (!job->error) job->error = std::current_exception();
    }
}

}  // namespace qv::sql
