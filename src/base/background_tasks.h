#pragma once

#include <atomic>
#include <functional>
#include <list>
#include <mutex>
#include <stop_token>
#include <string>
#include <thread>

namespace qv {

// Owns the threads of tasks that nobody waits for. The destructor asks the running ones to stop and
// joins them, so a task may use whatever outlives this object. Thread-safe.
class BackgroundTasks {
public:
    // Runs the body as start_thread() does.
    void start(std::string name, std::function<void(std::stop_token)> body);

    // Whether a task has not finished yet.
    bool running() const;

private:
    struct Task {
        std::atomic<bool> finished = false;
        std::jthread thread;
    };

    mutable std::mutex mutex_;
    std::list<Task> tasks_;
};

}  // namespace qv
