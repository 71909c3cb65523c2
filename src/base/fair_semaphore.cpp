#include "base/fair_semaphore.h"

#include <algorithm>

namespace qv {

std::size_t FairSemaphore::queue_size() const {
    const std::lock_guard lock(mutex_);
    return queue_.size();
}

bool FairSemaphore::acquire(std::string_view client) {
    std::unique_lock lock(mutex_);
    if (free_permits_ > 0) {
        --free_permits_;
        return true;
    }

    Waiter waiter{client, current_round_ + 1};
    for (const Waiter* queued : queue_) {
        if (queued->client == client) waiter.round = queued->round + 1;
    }
    queue_.insert(std::ranges::upper_bound(queue_, waiter.round, {}, &Waiter::round), &waiter);
    if (queue_.size() > queue_limit_) {
        queue_.back()->state = State::Rejected;
        queue_.pop_back();
        changed_.notify_all();
    }
    changed_.wait(lock, [&] { return waiter.state != State::Waiting; });
    return waiter.state == State::Granted;
}

void FairSemaphore::release() {
    const std::lock_guard lock(mutex_);
    if (queue_.empty()) {
        ++free_permits_;
        return;
    }
    current_round_ = queue_.front()->round;
    queue_.front()->state = State::Granted;
    queue_.pop_front();
    changed_.notify_all();
}

}  // namespace qv
