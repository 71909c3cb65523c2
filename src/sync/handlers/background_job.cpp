#include "sync/handlers/background_job.h"

#include <utility>

#include "base/thread.h"

namespace qv::sync {

void BackgroundJob::start(std::function<void(const std::stop_token&)> work) {
    if (running_.exchange(true)) return;
    thread_ =
        start_thread(thread_name_, [this, work = std::move(work)](const std::stop_token& stop) {
            try {
                work(stop);
            } catch (...) {
                running_ = false;
                throw;
            }
            running_ = false;
        });
}

}  // namespace qv::sync
