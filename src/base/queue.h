#pragma once

#include <chrono>
#include <condition_variable>
#include <cstddef>
#include <deque>
#include <mutex>
#include <optional>
#include <utility>

#include "base/time.h"

namespace qv {

// A bounded first-in, first-out queue between threads. After close() nothing more gets in, but
// what is inside is still handed out before pop() reports the end.
template <class T>
class Queue {
public:
    explicit Queue(std::size_t capacity) : capacity_(capacity) {}

    // Waits while the queue is full. False when the queue is closed; the item is then dropped.
    bool push(T item) {
        std::unique_lock lock(mutex_);
        has_room_.wait(lock, [&] { return closed_ || items_.size() < capacity_; });
        if (closed_) return false;
        items_.push_back(std::move(item));
        lock.unlock();
        has_items_.notify_one();
        return true;
    }

    // Never waits. False when the queue is full or closed.
    bool try_push(T item) {
        {
            std::lock_guard lock(mutex_);
            if (closed_ || items_.size() >= capacity_) return false;
            items_.push_back(std::move(item));
        }
        has_items_.notify_one();
        return true;
    }

    // Waits for an item. Nothing means that the queue is closed and drained.
    std::optional<T> pop() {
        std::unique_lock lock(mutex_);
        has_items_.wait(lock, [&] { return closed_ || !items_.empty(); });
        return take(lock);
    }

    // As pop(), but also gives up, with nothing, when the duration has passed.
    std::optional<T> pop_for(std::chrono::nanoseconds wait) {
        std::unique_lock lock(mutex_);
        has_items_.wait_until(lock, end_of_wait(wait), [&] { return closed_ || !items_.empty(); });
        return take(lock);
    }

    // A copy of what pop() would hand out, without waiting for it.
    std::optional<T> peek() const {
        std::lock_guard lock(mutex_);
        return items_.empty() ? std::nullopt : std::optional<T>(items_.front());
    }

    void close() {
        {
            std::lock_guard lock(mutex_);
            closed_ = true;
        }
        has_items_.notify_all();
        has_room_.notify_all();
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
        has_room_.notify_one();
        return item;
    }

    const std::size_t capacity_;
    mutable std::mutex mutex_;
    std::condition_variable has_items_;
    std::condition_variable has_room_;
    std::deque<T> items_;
    bool closed_ = false;
};

}  // namespace qv
