#include "plugins/support/background.h"

#include <exception>
#include <optional>
#include <utility>

#include "base/log.h"
#include "base/thread.h"

namespace qv {

Background::Background(std::string plugin) : plugin_(std::move(plugin)) {}

Background::~Background() {
    thread_.request_stop();
    jobs_.close();
    if (thread_.joinable()) thread_.join();
}

void Background::run(Job job) {
    if (!thread_.joinable()) {
        thread_ = start_thread(plugin_, [this](const std::stop_token& stop) { work(stop); });
    }
    if (!jobs_.try_push(std::move(job))) {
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
