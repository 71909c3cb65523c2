#include "plugins/support/background.h"

#include <exception>
#include <optional>
#include <utility>

#include "base/log.h"
#include "base/thread.h"

namespace qv {

Background::Background(std::string plugin, Mode mode)
    : plugin_(std::move(plugin)), mode_(mode), jobs_(mode == Mode::lossless ? 16384 : 64) {}

Background::~Background() {
    if (mode_ == Mode::best_effort) thread_.request_stop();
    jobs_.close();
    if (thread_.joinable()) thread_.join();
}

void Background::run(Job job) {
    if (!thread_.joinable()) {
        thread_ = start_thread(plugin_, [this](const std::stop_token& stop) { work(stop); });
    }
    if (mode_ == Mode::lossless) {
        jobs_.push(std::move(job));
    } else if (!jobs_.try_push(std::move(job))) {
        log::warn("Job queue full, job dropped", {{"plugin", plugin_}});
    }
}

void Background::work(const std::stop_token& stop) {
    while (std::optional<Job> job = jobs_.pop()) {
        if (stop.stop_requested()) return;
        try {
            (*job)(stop);
        } catch (const std::exception& error) {
            log::warn("Error handling event", {{"plugin", plugin_}, {"error", error.what()}});
        }
    }
}

}  // namespace qv
