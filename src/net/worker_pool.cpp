#include "net/worker_pool.h"

#include <algorithm>
#include <chrono>
#include <utility>

#include "base/thread.h"

namespace qv::net {
namespace {

constexpr auto idle_life = std::chrono::seconds(20);

}  // namespace

WorkerPool::WorkerPool(std::string name, std::size_t limit)
    : name_(std::move(name)), limit_(limit) {}

WorkerPool::~WorkerPool() {
    std::unique_lock lock(mutex_);
    closing_ = true;
    for (Worker* worker : idle_) worker->wake.notify_one();
    all_ended_.wait(lock, [&] { return workers_.empty(); });
}

void WorkerPool::submit(Task task) {
    std::list<Worker> ended;  // joined after the lock is given back
    std::lock_guard lock(mutex_);
    if (!idle_.empty()) {
        Worker* worker = idle_.back();
        idle_.pop_back();
        worker->task = std::move(task);
        worker->wake.notify_one();
    } else if (workers_.size() < limit_) {
        ended.swap(finished_);
        start_worker(std::move(task));
    } else {
        waiting_.push_back(std::move(task));
    }
}

// With the lock held.
void WorkerPool::start_worker(Task task) {
    Worker& worker = workers_.emplace_back();
    worker.task = std::move(task);
    try {
        worker.thread = start_thread(name_, [this, &worker](std::stop_token) { work(worker); });
    } catch (const std::exception&) {
        // The system has no thread left: the task waits for one that is there.
        waiting_.push_back(std::move(worker.task));
        workers_.pop_back();
        if (workers_.empty()) throw;
    }
}

void WorkerPool::work(Worker& worker) {
    do {
        worker.task();
        worker.task = nullptr;
    } while (next_task(worker));
}

// Waits for the worker's next task; false when its thread shall end.
bool WorkerPool::next_task(Worker& worker) {
    std::unique_lock lock(mutex_);
    if (!waiting_.empty()) {
        worker.task = std::move(waiting_.front());
        waiting_.pop_front();
        return true;
    }
    if (!closing_) {
        idle_.push_back(&worker);
        worker.wake.wait_for(lock, idle_life, [&] { return worker.task || closing_; });
        if (worker.task) return true;
        std::erase(idle_, &worker);
    }
    const auto own = std::ranges::find(workers_, &worker, [](Worker& each) { return &each; });
    finished_.splice(finished_.end(), workers_, own);
    if (workers_.empty()) all_ended_.notify_all();
    return false;
}

}  // namespace qv::net
