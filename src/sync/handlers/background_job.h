#pragma once

#include <atomic>
#include <functional>
#include <stop_token>
#include <string>
#include <thread>

namespace qv::sync {

// Work that continues after its request has been answered, one run at a time. For use by one
// thread. The destructor stops the run and waits for it.
class BackgroundJob {
public:
    explicit BackgroundJob(std::string thread_name) : thread_name_(std::move(thread_name)) {}

    bool running() const { return running_; }

    // Does nothing while the previous run has not ended. An exception from `work` is logged.
    void start(std::function<void(const std::stop_token&)> work);

private:
    const std::string thread_name_;
    std::atomic<bool> running_ = false;
    std::jthread thread_;
};

}  // namespace qv::sync
