#pragma once

#include <algorithm>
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

    // Queues a request and receives its answer. The destructor withdraws the request unless it was
    // taken already. Must not outlive the queue.
    class Ticket {
    public:
        Ticket(RequestQueue& queue, Recipient recipient, Request request, std::string id = uuid4())
            : queue_(queue), recipient_(recipient), id_(std::move(id)) {
            std::lock_guard lock(queue_.mutex_);
            queue_.queues_[recipient_].push_back({id_, std::move(request)});
            queue_.tickets_.emplace(id_, this);
        }
        ~Ticket() {
            std::lock_guard lock(queue_.mutex_);
            queue_.tickets_.erase(id_);
            queue_.withdraw(recipient_, id_);
        }
        Ticket(const Ticket&) = delete;
        Ticket& operator=(const Ticket&) = delete;

        const std::string& id() const { return id_; }

        // True until the recipient takes the request.
        bool is_queued() const {
            std::lock_guard lock(queue_.mutex_);
            const auto entries = queue_.queues_.find(recipient_);
            return entries != queue_.queues_.end() &&
                   std::ranges::count(entries->second, id_, &Entry::id) > 0;
        }

        // False when the recipient has taken the request already.
        bool withdraw() {
            std::lock_guard lock(queue_.mutex_);
            return queue_.withdraw(recipient_, id_);
        }

        // Returns the answer once. After a timeout or a stop request the result is nullopt, and the
        // caller may wait again.
        std::optional<Answer> wait(std::chrono::nanoseconds timeout, const std::stop_token& stop) {
            std::unique_lock lock(queue_.mutex_);
            answered_.wait_until(lock, stop, deadline_after(timeout),
                                 [&] { return answer_.has_value(); });
            return std::exchange(answer_, std::nullopt);
        }

    private:
        friend RequestQueue;

        RequestQueue& queue_;
        const Recipient recipient_;
        const std::string id_;
        std::optional<Answer> answer_;
        std::condition_variable_any answered_;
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
        return Ticket(*this, recipient, std::move(request)).wait(timeout, stop);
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
        const auto ticket = tickets_.find(id);
        return ticket == tickets_.end() ? std::nullopt : std::optional(ticket->second->recipient_);
    }

    // Hands the answer to the waiting caller; false when there is none.
    bool answer(const std::string& id, Answer value) {
        std::lock_guard lock(mutex_);
        const auto ticket = tickets_.extract(id);
        if (!ticket) return false;
        ticket.mapped()->answer_ = std::move(value);
        ticket.mapped()->answered_.notify_one();
        return true;
    }

    // The number of requests that the recipient has not taken yet.
    std::size_t queued(Recipient recipient) const {
        std::lock_guard lock(mutex_);
        const auto queue = queues_.find(recipient);
        return queue == queues_.end() ? 0 : queue->second.size();
    }

private:
    bool withdraw(Recipient recipient, const std::string& id) {
        const auto queue = queues_.find(recipient);
        if (queue == queues_.end()) return false;
        const auto count =
            std::erase_if(queue->second, [&](const Entry& entry) { return entry.id == id; });
        if (queue->second.empty()) queues_.erase(queue);
        return count > 0;
    }

    mutable std::mutex mutex_;
    std::unordered_map<Recipient, std::vector<Entry>> queues_;  // none is empty
    std::unordered_map<std::string, Ticket*> tickets_;          // without an answer so far
};

}  // namespace qv::sync
