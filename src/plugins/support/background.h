#pragma once

#include <functional>
#include <stop_token>
#include <string>
#include <thread>

#include "base/queue.h"

namespace qv {

// A worker thread for a plugin's slow work, so that the event thread does not wait for it. Jobs run
// in order. They outlive their event: a job copies what it needs, including the settings and the
// BotContext, and uses only those members of the plugin that no event changes.
//
// Declare it as the plugin's last member, so that it stops before the others are destroyed.
class Background {
public:
    using Job = std::function<void(const std::stop_token& stop)>;

    explicit Background(std::string plugin);
    // Stops the running job and drops the queued ones.
    ~Background();

    // A full queue drops the job with a warning. An exception from the job is logged as the
    // plugin's error.
    void run(Job job);

private:
    void work(const std::stop_token& stop);

    const std::string plugin_;
    Queue<Job> jobs_{64};
    std::jthread thread_;  // started with the first job
};

}  // namespace qv
