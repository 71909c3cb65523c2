#pragma once

#include <condition_variable>
#include <cstddef>
#include <cstdint>
#include <list>
#include <mutex>
#include <string_view>

namespace qv {

// A semaphore with a bounded queue that serves its clients round-robin, so that one client with
// many requests cannot starve the others.
class FairSemaphore {
public:
    FairSemaphore(std::size_t permits, std::size_t queue_limit)
        : free_permits_(permits), queue_limit_(queue_limit) {}

    // Waits for a permit and holds it until destruction. When the queue is full, the newest request
    // of the client with most requests is rejected: its permit converts to false.
    class Permit {
    public:
        Permit(FairSemaphore& semaphore, std::string_view client)
            : semaphore_(semaphore), granted_(semaphore.acquire(client)) {}
        ~Permit() {
            if (granted_) semaphore_.release();
        }
        Permit(const Permit&) = delete;
        Permit& operator=(const Permit&) = delete;

        explicit operator bool() const { return granted_; }

    private:
        FairSemaphore& semaphore_;
        const bool granted_;
    };

    std::size_t queue_size() const;

private:
    enum class State { Waiting, Granted, Rejected };
    struct Waiter {
        std::string_view client;
        std::uint64_t round;  // a client has at most one waiter in each round
        State state = State::Waiting;
    };

    bool acquire(std::string_view client);
    void release();

    mutable std::mutex mutex_;
    std::condition_variable changed_;
    std::size_t free_permits_;
    const std::size_t queue_limit_;
    std::list<Waiter*> queue_;  // by round, then by arrival
    std::uint64_t current_round_ = 0;
};

}  // namespace qv
