#pragma once

#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <optional>
#include <stop_token>
#include <utility>

#include "base/time.h"

namespace qv {

// The current value of something that changes, with a version that grows by one at each set().
template <class T>
class Latest {
public:
    struct Versioned {
        T value;
        std::uint64_t version;
    };

    explicit Latest(T value) : value_(std::move(value)) {}

    void set(T value) {
        {
            std::lock_guard lock(mutex_);
            value_ = std::move(value);
            ++version_;
        }
        changed_.notify_all();
    }

    Versioned get() const {
        std::lock_guard lock(mutex_);
        return {value_, version_};
    }

    // Waits for a version newer than `version`; nullopt on timeout or stop request.
    std::optional<Versioned> newer_than(std::uint64_t version, std::chrono::nanoseconds wait,
                                        const std::stop_token& stop = {}) const {
        std::unique_lock lock(mutex_);
        if (!changed_.wait_until(lock, stop, deadline_after(wait),
                                 [&] { return version_ > version; }))
            return std::nullopt;
        return Versioned{value_, version_};
    }

private:
    mutable std::mutex mutex_;
    mutable std::condition_variable_any changed_;
    T value_;
    std::uint64_t version_ = 0;
};

}  // namespace qv
