#include "base/background_tasks.h"

#include <algorithm>
#include <utility>

#include "base/thread.h"

namespace qv {

void BackgroundTasks::start(std::string name, std::function<void(std::stop_token)> body) {
    const std::lock_guard lock(mutex_);
    tasks_.remove_if([](const Task& task) { return task.finished.load(); });

    std::list<Task> started;
    Task& task = started.emplace_back();
    task.thread =
        start_thread(std::move(name), [&task, body = std::move(body)](std::stop_token stop) {
            try {
                body(std::move(stop));
            } catch (...) {
                task.finished = true;
                throw;
            }
            task.finished = true;
        });
    tasks_.splice(tasks_.end(), started);
}

bool BackgroundTasks::running() const {
    const std::lock_guard lock(mutex_);
    return std::ranges::any_of(tasks_, [](const Task& task) { return !task.finished; });
}

}  // namespace qv
