#pragma once

#include <mutex>
#include <shared_mutex>
#include <utility>

namespace qv {

// A value protected by a mutex. Readers get copies; a change is a short function that runs under
// the lock and must neither block nor call into other components.
template <class T>
class Guarded {
public:
    template <class... Args>
    explicit Guarded(Args&&... args) : value_(std::forward<Args>(args)...) {}

    T get() const {
        std::shared_lock lock(mutex_);
        return value_;
    }

    // For reading a part without copying the whole.
    template <class Read>
    auto read(Read&& read) const {
        std::shared_lock lock(mutex_);
        return read(value_);
    }

    template <class Change>
    auto change(Change&& change) {
        std::unique_lock lock(mutex_);
        return change(value_);
    }

private:
    mutable std::shared_mutex mutex_;
    T value_;
};

}  // namespace qv
