#pragma once

#include <chrono>
#include <condition_variable>
#include <cstddef>
#include <deque>
#include <functional>
#include <list>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

namespace qv::net {

// Runs up to `limit` possibly blocking tasks at once. Waking a thread costs more than a typical
// task, so a few active threads run tasks back to back, and a monitor thread activates another one
// whenever a task blocks. A task must not throw.
class WorkerPool {
public:
    using Task = std::function<void()>;

    WorkerPool(std::string name, std::size_t limit);
    // Waits for every task that was submitted.
    ~WorkerPool();

    void submit(Task task);

private:
    enum class State { idle, active, blocked };
    struct Worker {
        State state = State::active;
        std::chrono::steady_clock::time_point since = {};  // when its task started
        std::condition_variable wake;
        std::jthread thread;
    };

    bool activate_worker();
    void work(Worker& worker);
    bool wait_for_task(Worker& worker, std::unique_lock<std::mutex>& lock);
    void monitor(const std::stop_token& stop);

    const std::string name_;
    const std::size_t limit_;
    const std::size_t active_limit_;
    std::mutex mutex_;  // guards all that follows
    std::deque<Task> tasks_;
    std::list<Worker> workers_;
    std::vector<Worker*> idle_;     // a stack: the most recently used is woken first
    std::list<Worker> finished_;    // their threads have ended, or are about to
    std::size_t active_count_ = 0;  // workers in State::active
    bool monitoring_ = false;       // the monitor is checking for blocked workers
    bool closing_ = false;
    std::condition_variable all_ended_;
    std::condition_variable_any monitoring_started_;
    std::jthread monitor_thread_;
};

}  // namespace qv::net
