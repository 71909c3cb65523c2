#pragma once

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

// Runs tasks that may wait, each on a thread of its own: a new thread starts when none is free,
// up to the limit; further tasks wait for their turn. Threads without work end after a while. A
// task must not throw.
class WorkerPool {
public:
    using Task = std::function<void()>;

    WorkerPool(std::string name, std::size_t limit);
    // Waits for every task that was submitted.
    ~WorkerPool();

    void submit(Task task);

private:
    struct Worker {
        std::condition_variable wake;
        Task task;
        std::jthread thread;
    };

    void start_worker(Task task);
    void work(Worker& worker);
    bool next_task(Worker& worker);

    const std::string name_;
    const std::size_t limit_;
    std::mutex mutex_;
    std::condition_variable all_ended_;
    std::list<Worker> workers_;
    std::vector<Worker*> idle_;   // the one that worked last is the next to work
    std::deque<Task> waiting_;    // only while the pool is at its limit
    std::list<Worker> finished_;  // their threads have ended, or are about to
    bool closing_ = false;
};

}  // namespace qv::net
