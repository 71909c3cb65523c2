#pragma once

#include <chrono>
#include <condition_variable>
#include <cstddef>
#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>
#include <optional>
#include <stop_token>
#include <utility>
#include <variant>

#include "base/time.h"

namespace qv {

// Delivers every item to every subscriber. The sender never blocks: the last `capacity` items are
// retained, and a subscriber that falls further behind is told how many it missed.
template <class T>
class Broadcast {
    struct Shared;

public:
    // How many items a subscriber has missed since its last read.
    struct Lagged {
        std::uint64_t missed;
    };

    // One reader. Sees what is sent after subscribe(); belongs to one thread at a time.
    class Subscription {
    public:
        // Waits up to `wait` for the next item. Returns nullopt on timeout, on a stop request, or
        // when the broadcast is closed and drained (then closed() is true).
        std::optional<std::variant<T, Lagged>> next(std::chrono::nanoseconds wait,
                                                    const std::stop_token& stop = {}) {
            std::unique_lock lock(shared_->mutex);
            shared_->changed.wait_until(lock, stop, deadline_after(wait),
                                        [&] { return shared_->closed || next_ < shared_->end(); });
            if (next_ >= shared_->end()) return std::nullopt;
            if (next_ < shared_->first) {
                const std::uint64_t missed = shared_->first - next_;
                next_ = shared_->first;
                return Lagged{missed};
            }
            return shared_->items[next_++ - shared_->first];
        }

        bool closed() const {
            std::lock_guard lock(shared_->mutex);
            return shared_->closed && next_ >= shared_->end();
        }

    private:
        friend class Broadcast;
        Subscription(std::shared_ptr<Shared> shared, std::uint64_t next)
            : shared_(std::move(shared)), next_(next) {}

        std::shared_ptr<Shared> shared_;
        std::uint64_t next_;
    };

    explicit Broadcast(std::size_t capacity) : shared_(std::make_shared<Shared>()) {
        shared_->capacity = capacity;
    }

    void send(T item) {
        {
            std::lock_guard lock(shared_->mutex);
            if (shared_->closed) return;
            if (shared_->items.size() == shared_->capacity) {
                shared_->items.pop_front();
                ++shared_->first;
            }
            shared_->items.push_back(std::move(item));
        }
        shared_->changed.notify_all();
    }

    Subscription subscribe() const {
        std::lock_guard lock(shared_->mutex);
        return Subscription(shared_, shared_->end());
    }

    // Subscribers still get what they have not read yet.
    void close() {
        {
            std::lock_guard lock(shared_->mutex);
            shared_->closed = true;
        }
        shared_->changed.notify_all();
    }

private:
    struct Shared {
        std::uint64_t end() const { return first + items.size(); }

        mutable std::mutex mutex;
        std::condition_variable_any changed;
        std::size_t capacity = 0;
        std::uint64_t first = 0;  // sequence number of the oldest retained item
        std::deque<T> items;
        bool closed = false;
    };

    std::shared_ptr<Shared> shared_;
};

}  // namespace qv
