#include "storage/sql/pool.h"

#include <algorithm>

namespace qv::sql {

Pool::Lease::Lease(Pool& pool, Use use) : pool_(pool), use_(use) {
    pool_.enter(use);
    try {
        entry_ = pool_.take_idle();
        if (!entry_.connection) entry_ = {pool_.connect_(), Clock::now(), {}};
    } catch (...) {
        pool_.leave();
        throw;
    }
}

Pool::Lease::~Lease() {
    if (entry_.connection->usable()) {
        entry_.returned = Clock::now();
        std::lock_guard lock(pool_.mutex_);
        if (!pool_.closed_) pool_.idle_.push_back(std::move(entry_));
    } else {
        // On a server that hangs, each of the others would time out as well.
        pool_.close_idle();
    }
    pool_.leave();
}

void Pool::enter(Use use) {
    std::unique_lock lock(mutex_);
    if (closed_) throw StorageError(StorageError::Kind::QueryFailed, "the store is closed");
    Waiter waiter{use};
    waiting_.push_back(&waiter);
    admit_waiters();
    if (!waiter.ready.wait_for(lock, limits_.wait, [&] { return waiter.admitted; })) {
        std::erase(waiting_, &waiter);
        admit_waiters();
        throw StorageError(StorageError::Kind::QueryFailed,
                           "timed out while waiting for a free database connection");
    }
}

void Pool::leave() {
    std::lock_guard lock(mutex_);
    --leased_;
    writing_ = false;
    admit_waiters();
}

bool Pool::can_admit(Use use) const {
    if (leased_ >= limits_.connections || writing_) return false;
    return use == Use::Read || !limits_.exclusive_writes || leased_ == 0;
}

void Pool::admit_waiters() {
    while (!waiting_.empty() && can_admit(waiting_.front()->use)) {
        Waiter& waiter = *waiting_.front();
        waiting_.pop_front();
        ++leased_;
        writing_ = limits_.exclusive_writes && waiter.use == Use::Write;
        waiter.admitted = true;
        waiter.ready.notify_one();
    }
}

Pool::Lease::Entry Pool::take_idle() {
    std::vector<Lease::Entry> expired;  // closed after the lock is released
    std::lock_guard lock(mutex_);
    const auto now = Clock::now();
    const auto too_old = [&](const Lease::Entry& entry) {
        return now - entry.returned > limits_.idle || now - entry.opened > limits_.lifetime;
    };
    // The longest-idle connections are at the front.
    while (!idle_.empty() && too_old(idle_.front())) {
        expired.push_back(std::move(idle_.front()));
        idle_.pop_front();
    }
    while (!idle_.empty()) {
        Lease::Entry entry = std::move(idle_.back());
        idle_.pop_back();
        if (!too_old(entry) && entry.connection->usable()) return entry;
        expired.push_back(std::move(entry));
    }
    return {};
}

void Pool::close_idle() {
    std::deque<Lease::Entry> idle;  // closed after the lock is released
    std::lock_guard lock(mutex_);
    idle.swap(idle_);
}

void Pool::close() {
    std::unique_lock lock(mutex_);
    closed_ = true;
    lock.unlock();
    close_idle();
}

}  // namespace qv::sql
