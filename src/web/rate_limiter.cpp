#include "web/rate_limiter.h"

namespace qv::web {

bool RateLimiter::try_acquire(const std::string& key, Clock::time_point now) {
    const std::lock_guard lock(mutex_);
    while (!entries_.empty() && now - entries_.front().time >= window_) {
        const auto count = entries_.front().count;
        if (--count->second == 0) counts_.erase(count);
        entries_.pop_front();
    }
    const auto count = counts_.try_emplace(key, 0).first;
    if (count->second >= limit_) return false;
    ++count->second;
    entries_.push_back({now, count});
    return true;
}

}  // namespace qv::web
