#pragma once

#include <cstddef>
#include <functional>
#include <stop_token>
#include <string>
#include <thread>

#include "base/queue.h"

namespace qv {

// The thread on which a plugin does what may take long, so that no chat command waits for it. Jobs
// run one after another. They outlast the event that they come from: a job takes copies of what it
// needs, the settings included, and of the plugin only what no event changes.
//
// Make it the last member of the plugin: destroying it ends the running job and drops the others.
class Background {
public:
    using Job = std::function<void(const std::stop_token& stop)>;

    explicit Background(std::string plugin) : plugin_(std::move(plugin)) {}
    ~Background();

    // Never waits. Too long a line of waiting jobs is logged, and this one dropped. What a job
    // throws is logged as the plugin's error.
    void run(Job job);

private:
    void work(const std::stop_token& stop);

    static constexpr std::size_t waiting_jobs = 64;

    const std::string plugin_;
    Queue<Job> jobs_{waiting_jobs};
    std::jthread thread_;  // started with the first job
};

}  // namespace qv
