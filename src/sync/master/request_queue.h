#pragma once

#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

#include "base/random.h"
#include "base/time.h"

namespace qv::sync {

// Requests that wait for a bot or hub to fetch them, and the callers that wait for their answers.
// Each request is handed out at most once. Thread-safe.
template <class Request, class Answer>
class RequestQueue {
public:
    using Recipient = std::int64_t;

    struct Entry {
        std::string id;
        Request request;
    };

    // Queues a request that nobody waits for. It stays queued until it is taken.
    void post(Recipient recipient, Entry entry) {
        std::lock_guard lock(mutex_);
        queues_[recipient].push_back(std::move(entry));
    }

    // Queues the request under a new id and waits for its answer. On a timeout or a stop request
    // the result is nullopt, and the request is withdrawn unless it was taken already.
    std::optional<Answer> ask(Recipient recipient, Request request,
                              std::chrono::nanoseconds timeout, const std::stop_token& stop) {
        const std::string id = uuid4();
        Slot slot{recipient};
        std::unique_lock lock(mutex_);
        queues_[recipient].push_back({id, std::move(request)});
        slots_.emplace(id, &slot);
        slot.filled.wait_until(lock, stop, deadline_after(timeout),
                               [&] { return slot.answer.has_value(); });
        slots_.erase(id);
        withdraw(recipient, id);
        return std::move(slot.answer);
    }

    // Removes and returns everything queued for the recipient, oldest first.
    std::vector<Entry> take(Recipient recipient) {
        std::lock_guard lock(mutex_);
        auto queue = queues_.extract(recipient);
        return queue ? std::move(queue.mapped()) : std::vector<Entry>();
    }

    // Whom the request was sent to; nullopt when no caller waits for it.
    std::optional<Recipient> recipient_of(const std::string& id) const {
        std::lock_guard lock(mutex_);
        const auto slot = slots_.find(id);
        return slot == slots_.end() ? std::nullopt : std::optional(slot->second->recipient);
    }

    // Hands the answer to the waiting caller; false when there is none.
    bool answer(const std::string& id, Answer value) {
        std::lock_guard lock(mutex_);
        const auto slot = slots_.extract(id);
        if (!slot) return false;
        slot.mapped()->answer = std::move(value);
        slot.mapped()->filled.notify_one();
        return true;
    }

    // The number of requests that the recipient has not taken yet.
    std::size_t queued(Recipient recipient) const {
        std::lock_guard lock(mutex_);
        const auto queue = queues_.find(recipient);
        return queue == queues_.end() ? 0 : queue->second.size();
    }

private:
    struct Slot {
        Recipient recipient;
        std::optional<Answer> answer = {};
        std::condition_variable_any filled = {};
    };

    void withdraw(Recipient recipient, const std::string& id) {
        const auto queue = queues_.find(recipient);
        if (queue == queues_.end()) return;
        std::erase_if(queue->second, [&](const Entry& entry) { return entry.id == id; });
        if (queue->second.empty()) queues_.erase(queue);
    }

    mutable std::mutex mutex_;
    std::unordered_map<Recipient, std::vector<Entry>> queues_;  // none is empty
    std::unordered_map<std::string, Slot*> slots_;              // on the stacks of ask()
};

}  // namespace qv::sync
