#pragma once

#include <chrono>
#include <condition_variable>
#include <cstddef>
#include <deque>
#include <mutex>
#include <optional>
#include <stop_token>
#include <utility>

#include "base/time.h"

namespace qv {

// A bounded, thread-safe FIFO queue. After close(), pushes fail but queued items can still be
// popped.
template <class T>
class Queue {
public:
    explicit Queue(std::size_t capacity) : capacity_(capacity) {}

    // Waits while the queue is full. False, and the item is dropped, when the queue is closed or a
    // stop is requested first.
    bool push(T item, const std::stop_token& stop = {}) {
        return push_for(std::move(item), std::chrono::nanoseconds::max(), stop);
    }

    // As push(), but also gives up when the duration has passed.
    bool push_for(T item, std::chrono::nanoseconds wait, const std::stop_token& stop = {}) {
        std::unique_lock lock(mutex_);
        const auto ready = [&] { return closed_ || items_.size() < capacity_; };
        if (!ready() && !not_full_.wait_until(lock, stop, deadline_after(wait), ready))
            return false;
        if (closed_) return false;
        items_.push_back(std::move(item));
        lock.unlock();
        not_empty_.notify_one();
        return true;
    }

    // Never waits. False when the queue is full or closed.
    bool try_push(T item) {
        {
            std::lock_guard lock(mutex_);
            if (closed_ || items_.size() >= capacity_) return false;
            items_.push_back(std::move(item));
        }
        not_empty_.notify_one();
        return true;
    }

    // Waits for an item. Returns nullopt if the queue is empty and either closed or asked to stop.
    std::optional<T> pop(const std::stop_token& stop = {}) {
        std::unique_lock lock(mutex_);
        not_empty_.wait(lock, stop, [&] { return closed_ || !items_.empty(); });
        return take(lock);
    }

    // Like pop(), but also returns nullopt on timeout.
    std::optional<T> pop_for(std::chrono::nanoseconds wait, const std::stop_token& stop = {}) {
        std::unique_lock lock(mutex_);
        not_empty_.wait_until(lock, stop, deadline_after(wait),
                              [&] { return closed_ || !items_.empty(); });
        return take(lock);
    }

    // A copy of the front item; does not wait.
    std::optional<T> peek() const {
        std::lock_guard lock(mutex_);
        return items_.empty() ? std::nullopt : std::optional<T>(items_.front());
    }

    void close() {
        {
            std::lock_guard lock(mutex_);
            closed_ = true;
        }
        not_empty_.notify_all();
        not_full_.notify_all();
    }

    bool closed() const {
        std::lock_guard lock(mutex_);
        return closed_;
    }

    std::size_t size() const {
        std::lock_guard lock(mutex_);
        return items_.size();
    }

private:
    std::optional<T> take(std::unique_lock<std::mutex>& lock) {
        if (items_.empty()) return std::nullopt;
        std::optional<T> item(std::move(items_.front()));
        items_.pop_front();
        lock.unlock();
        not_full_.notify_one();
        return item;
    }

    const std::size_t capacity_;
    mutable std::mutex mutex_;
    std::condition_variable_any not_empty_;
    std::condition_variable_any not_full_;
    std::deque<T> items_;
    bool closed_ = false;
};

}  // namespace qv
