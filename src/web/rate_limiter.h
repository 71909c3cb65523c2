#pragma once

#include <chrono>
#include <cstddef>
#include <deque>
#include <map>
#include <mutex>
#include <string>

namespace qv::web {

// Allows each key `limit` events within a sliding window. Only events inside the window take
// memory. Thread-safe.
class RateLimiter {
public:
    using Clock = std::chrono::steady_clock;

    RateLimiter(std::size_t limit, Clock::duration window) : limit_(limit), window_(window) {}

    // Records an event; false, and nothing is recorded, when the key is at its limit.
    bool try_acquire(const std::string& key, Clock::time_point now = Clock::now());

private:
    using Counts = std::map<std::string, std::size_t>;
    struct Entry {
        Clock::time_point time;
        Counts::iterator count;
    };

    const std::size_t limit_;
    const Clock::duration window_;
    std::mutex mutex_;
    Counts counts_;
    std::deque<Entry> entries_;  // oldest first
};

}  // namespace qv::web
