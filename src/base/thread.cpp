#include "base/thread.h"

#include <pthread.h>

#include <condition_variable>
#include <exception>
#include <mutex>

#include "base/log.h"
#include "base/time.h"

namespace qv {
namespace {

void run(const std::string& name, const std::function<void(std::stop_token)>& body,
         std::stop_token stop) {
    pthread_setname_np(pthread_self(), name.substr(0, 15).c_str());
    try {
        body(std::move(stop));
    } catch (const std::exception& error) {
        log::error("Thread ended by an error", {{"thread", name}, {"error", error.what()}});
    }
}

}  // namespace

std::jthread start_thread(std::string name, std::function<void(std::stop_token)> body) {
    return std::jthread([name = std::move(name), body = std::move(body)](std::stop_token stop) {
        run(name, body, std::move(stop));
    });
}

bool sleep_for(std::chrono::nanoseconds duration, const std::stop_token& stop) {
    std::mutex mutex;
    std::condition_variable_any stopped;
    std::unique_lock lock(mutex);
    stopped.wait_until(lock, stop, deadline_after(duration), [] { return false; });
    return !stop.stop_requested();
}

void run_every(std::string_view name, std::chrono::nanoseconds delay,
               std::chrono::nanoseconds period, const std::stop_token& stop,
               const std::function<void()>& task) {
    for (auto wait = delay; sleep_for(wait, stop); wait = period) {
        try {
            task();
        } catch (const std::exception& error) {
            log::error("Periodic task failed", {{"task", name}, {"error", error.what()}});
        }
    }
}

std::chrono::nanoseconds saturating_seconds(std::uint64_t seconds) {
    constexpr auto longest = std::chrono::nanoseconds::max();
    constexpr std::uint64_t limit = longest / std::chrono::seconds(1);
    return seconds > limit ? longest : std::chrono::seconds(seconds);
}

}  // namespace qv
