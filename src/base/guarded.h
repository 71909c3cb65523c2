#pragma once

#include <mutex>
#include <shared_mutex>
#include <utility>

namespace qv {

// A value that several threads read and change. Readers get copies; a change is a short function
// that runs alone and must neither wait nor call out.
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
