#include "net/worker_pool.h"

#include <algorithm>
#include <utility>

#include "base/thread.h"

namespace qv::net {
namespace {

using namespace std::chrono_literals;

// A task that runs for longer counts as waiting.
constexpr auto quick_task = 1ms;
constexpr auto idle_life = 20s;

}  // namespace

WorkerPool::WorkerPool(std::string name, std::size_t limit)
    : name_(std::move(name)),
      limit_(limit),
      quick_limit_(std::clamp(std::thread::hardware_concurrency() / 2, 2U, 8U)),
      watcher_(
          start_thread(name_ + "-pool", [this](const std::stop_token& stop) { watch(stop); })) {}

WorkerPool::~WorkerPool() {
    std::unique_lock lock(mutex_);
    closing_ = true;
    for (Worker* worker : idle_) worker->wake.notify_one();
    all_ended_.wait(lock, [&] { return workers_.empty(); });
}

void WorkerPool::submit(Task task) {
    std::list<Worker> ended;  // joined after the lock is given back
    std::lock_guard lock(mutex_);
    ended.swap(finished_);
    tasks_.push_back(std::move(task));
    if (quick_ < quick_limit_) {
        call_worker();
    } else if (!watched_) {
        watched_ = true;
        watch_began_.notify_one();
    }
}

// Has one more worker take tasks; false when there is none left. With the lock held.
bool WorkerPool::call_worker() {
    if (!idle_.empty()) {
        Worker& worker = *idle_.back();
        idle_.pop_back();
        worker.state = State::quick;
        worker.since = std::chrono::steady_clock::now();
        worker.wake.notify_one();
    } else if (workers_.size() < limit_) {
        Worker& worker = workers_.emplace_back();
        worker.since = std::chrono::steady_clock::now();
        try {
            worker.thread = start_thread(name_, [this, &worker](std::stop_token) { work(worker); });
        } catch (const std::exception&) {  // the system has no thread left
            workers_.pop_back();
            if (workers_.empty()) throw;
            return false;
        }
    } else {
        return false;
    }
    ++quick_;
    return true;
}

void WorkerPool::work(Worker& worker) {
    std::unique_lock lock(mutex_);
    while (next_turn(worker, lock)) {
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

// Waits until there is a task for the worker; false when its thread shall end.
bool WorkerPool::next_turn(Worker& worker, std::unique_lock<std::mutex>& lock) {
    while (true) {
        if (worker.state == State::waiting && (quick_ < quick_limit_ || closing_)) {
            worker.state = State::quick;
            ++quick_;
        }
        if (worker.state == State::quick && !tasks_.empty()) return true;

        if (worker.state == State::quick) --quick_;
        worker.state = State::idle;
        if (closing_ && tasks_.empty()) return false;
        idle_.push_back(&worker);
        worker.wake.wait_for(lock, idle_life,
                             [&] { return worker.state != State::idle || closing_; });
        if (worker.state != State::idle) continue;
        std::erase(idle_, &worker);
        if (!closing_) return false;
        worker.state = State::waiting;  // the last tasks are anybody's
    }
}

// While tasks lie there and every quick worker has one, some of these may wait: others then stand
// in for them.
void WorkerPool::watch(const std::stop_token& stop) {
    std::unique_lock lock(mutex_);
    while (watch_began_.wait(lock, stop, [&] { return watched_; })) {
        lock.unlock();
        std::this_thread::sleep_for(quick_task);
        lock.lock();
        const auto latest = std::chrono::steady_clock::now() - quick_task;
        for (Worker& worker : workers_) {
            if (worker.state != State::quick || worker.since > latest) continue;
            worker.state = State::waiting;
            --quick_;
        }
        for (std::size_t left = tasks_.size(); left > 0 && quick_ < quick_limit_; --left) {
            if (!call_worker()) break;
        }
        watched_ = !tasks_.empty();
    }
}

}  // namespace qv::net
