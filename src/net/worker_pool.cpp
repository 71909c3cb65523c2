#include "net/worker_pool.h"

#include <algorithm>
#include <utility>

#include "base/thread.h"

namespace qv::net {
namespace {

using namespace std::chrono_literals;

// A task that runs longer than this counts as blocked.
constexpr auto blocked_after = 1ms;
constexpr auto idle_timeout = 20s;

}  // namespace

WorkerPool::WorkerPool(std::string name, std::size_t limit)
    : name_(std::move(name)),
      limit_(limit),
      active_limit_(std::clamp(std::thread::hardware_concurrency() / 2, 2U, 8U)),
      monitor_thread_(
          start_thread(name_ + "-pool", [this](const std::stop_token& stop) { monitor(stop); })) {}

WorkerPool::~WorkerPool() {
    std::unique_lock lock(mutex_);
    closing_ = true;
    for (Worker* worker : idle_) worker->wake.notify_one();
    all_ended_.wait(lock, [&] { return workers_.empty(); });
}

void WorkerPool::submit(Task task) {
    std::list<Worker> ended;  // joined after the lock is released
    std::lock_guard lock(mutex_);
    ended.swap(finished_);
    tasks_.push_back(std::move(task));
    if (active_count_ < active_limit_ && activate_worker()) return;
    if (!monitoring_) {
        monitoring_ = true;
        monitoring_started_.notify_one();
    }
}

// Activates one more worker; false if none is available. Requires the lock.
bool WorkerPool::activate_worker() {
    if (!idle_.empty()) {
        Worker& worker = *idle_.back();
        idle_.pop_back();
        worker.state = State::active;
        worker.since = std::chrono::steady_clock::now();
        worker.wake.notify_one();
    } else if (workers_.size() < limit_) {
        Worker& worker = workers_.emplace_back();
        worker.since = std::chrono::steady_clock::now();
        try {
            worker.thread = start_thread(name_, [this, &worker](std::stop_token) { work(worker); });
        } catch (const std::exception&) {  // thread creation failed
            workers_.pop_back();
            if (workers_.empty()) throw;
            return false;
        }
    } else {
        return false;
    }
    ++active_count_;
    return true;
}

void WorkerPool::work(Worker& worker) {
    std::unique_lock lock(mutex_);
    while (wait_for_task(worker, lock)) {
        Task task = std::move(tasks_.front());
        tasks_.pop_front();
        worker.since = std::chrono::steady_clock::now();
        lock.unlock();
        task();
        task = nullptr;
        lock.lock();
    }
    const auto own = std::ranges::find(workers_, &worker, [](Worker& each) { return &each; });
    finished_.splice(finished_.end(), workers_, own);
    if (workers_.empty()) all_ended_.notify_all();
}

// Waits until there is a task for the worker; false when its thread should exit.
bool WorkerPool::wait_for_task(Worker& worker, std::unique_lock<std::mutex>& lock) {
    while (true) {
        if (worker.state == State::blocked && (active_count_ < active_limit_ || closing_)) {
            worker.state = State::active;
            ++active_count_;
        }
        if (worker.state == State::active && !tasks_.empty()) return true;

        if (worker.state == State::active) --active_count_;
        worker.state = State::idle;
        if (closing_ && tasks_.empty()) return false;
        idle_.push_back(&worker);
        worker.wake.wait_for(lock, idle_timeout,
                             [&] { return worker.state != State::idle || closing_; });
        if (worker.state != State::idle) continue;
        std::erase(idle_, &worker);
        if (!closing_) return false;
        worker.state = State::blocked;  // help with the remaining tasks
    }
}

// While tasks are queued, replaces the workers that are blocked and activates those that are idle.
void WorkerPool::monitor(const std::stop_token& stop) {
    std::unique_lock lock(mutex_);
    while (monitoring_started_.wait(lock, stop, [&] { return monitoring_; })) {
        lock.unlock();
        std::this_thread::sleep_for(blocked_after);
        lock.lock();
        const auto latest = std::chrono::steady_clock::now() - blocked_after;
        for (Worker& worker : workers_) {
            if (worker.state != State::active || worker.since > latest) continue;
            worker.state = State::blocked;
            --active_count_;
        }
        for (std::size_t left = tasks_.size(); left > 0 && active_count_ < active_limit_; --left) {
            if (!activate_worker()) break;
        }
        monitoring_ = !tasks_.empty();
    }
}

}  // namespace qv::net
