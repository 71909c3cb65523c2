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

// Runs tasks that may wait for long, up to `limit` of them at once. Waking a thread costs more than
// many a task takes, so a few threads take one task after another; as soon as one of them is found
// to wait, another thread stands in for it. A task must not throw.
class WorkerPool {
public:
    using Task = std::function<void()>;

    WorkerPool(std::string name, std::size_t limit);
    // Waits for every task that was submitted.
    ~WorkerPool();

    void submit(Task task);

private:
    enum class State { idle, quick, waiting };
    struct Worker {
        State state = State::quick;
        std::chrono::steady_clock::time_point since = {};  // when its task began
        std::condition_variable wake;
        std::jthread thread;
    };

    bool call_worker();
    void work(Worker& worker);
    bool next_turn(Worker& worker, std::unique_lock<std::mutex>& lock);
    void watch(const std::stop_token& stop);

    const std::string name_;
    const std::size_t limit_;
    const std::size_t quick_limit_;
    std::mutex mutex_;  // guards all that follows
    std::deque<Task> tasks_;
    std::list<Worker> workers_;
    std::vector<Worker*> idle_;   // the one that worked last is the next to work
    std::list<Worker> finished_;  // their threads have ended, or are about to
    std::size_t quick_ = 0;       // workers in that state
    bool watched_ = false;        // the watcher looks whether somebody must stand in
    bool closing_ = false;
    std::condition_variable all_ended_;
    std::condition_variable_any watch_began_;
    std::jthread watcher_;
};

}  // namespace qv::net
