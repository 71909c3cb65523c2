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

    enum class Mode {
        // A full queue drops the new job with a warning. The destructor stops the running job and
        // drops the rest.
        best_effort,
        // A full queue blocks the caller. The destructor waits for all jobs.
        lossless,
    };

    explicit Background(std::string plugin, Mode mode = Mode::best_effort);
    ~Background();

    // An exception from the job is logged as the plugin's error.
    void run(Job job);

private:
    void work(const std::stop_token& stop);

    const std::string plugin_;
    const Mode mode_;
    Queue<Job> jobs_;
    std::jthread thread_;  // started with the first job
};

}  // namespace qv
