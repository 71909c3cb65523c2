#pragma once

#include <atomic>
#include <chrono>
#include <cstddef>
#include <functional>
#include <list>
#include <map>
#include <memory>
#include <mutex>
#include <string>

namespace qv::net {

// Bounds the connections of one server, their unfinished TLS handshakes and the request bodies that
// they buffer.
//
// Over a bound, it evicts the longest-waiting connection of the address that uses most. It never
// refuses by address, because all users of a reverse proxy share one. Thread-safe.
class ConnectionLimiter : public std::enable_shared_from_this<ConnectionLimiter> {
public:
    struct Limits {
        std::size_t connections;
        std::size_t handshakes;
        std::size_t buffered_bytes;
    };
    class Slot;

    // Must be owned by a shared_ptr: slots keep their limiter alive.
    explicit ConnectionLimiter(Limits limits) : limits_(limits) {}

    // A slot for the next accepted socket. Null while too many sockets are still being started or
    // closed: the caller retries shortly.
    std::unique_ptr<Slot> reserve();

private:
    using Clock = std::chrono::steady_clock;

    struct Usage {
        std::size_t connections = 0;
        std::size_t handshakes = 0;
        std::size_t buffered_bytes = 0;
    };
    using UsageByAddress = std::map<std::string, Usage>;
    using Resource = std::size_t Usage::*;

    // These require the mutex.
    Slot* choose_victim(Resource resource) const;
    void set_usage(Slot& slot, Resource resource, std::size_t amount);
    void remove(Slot& slot);
    // Unlocks the mutex before it calls the victims.
    void evict_excess(std::unique_lock<std::mutex> lock);

    const Limits limits_;
    std::atomic<std::size_t> slot_count_ = 0;      // including slots not yet admitted or evicted
    std::atomic<std::size_t> starting_count_ = 0;  // slots not yet admitted
    std::mutex mutex_;                             // guards everything below
    std::list<Slot*> admitted_;
    UsageByAddress usage_;
    Usage total_;
};

// One connection's share of the limits, released on destruction. Calls must not overlap.
class ConnectionLimiter::Slot {
public:
    explicit Slot(std::shared_ptr<ConnectionLimiter> limiter);
    ~Slot();
    Slot(const Slot&) = delete;
    Slot& operator=(const Slot&) = delete;

    // Counts the connection, as waiting. `evict` is called at most once, on any thread and possibly
    // during this call; it must close the connection asynchronously.
    void admit(const std::string& address, std::function<void()> evict);
    // Replaces `evict`, for a connection that takes the slot over. Calls it at once if the slot has
    // been evicted already.
    void set_evict(std::function<void()> evict);

    // The connection waits for its peer and may be evicted.
    void set_waiting() { waiting_since_ = Clock::now(); }
    // The connection runs a handler or is an idle websocket, and is not evicted.
    void set_busy() { waiting_since_ = Clock::time_point::max(); }
    // These may evict this connection or others.
    void set_handshaking(bool is_handshaking) { use(&Usage::handshakes, is_handshaking ? 1 : 0); }
    void set_buffered_bytes(std::size_t bytes) { use(&Usage::buffered_bytes, bytes); }

private:
    friend class ConnectionLimiter;

    void use(Resource resource, std::size_t amount);

    const std::shared_ptr<ConnectionLimiter> limiter_;
    std::atomic<Clock::time_point> waiting_since_ = Clock::now();
    // Guarded by the limiter's mutex. The iterators are valid while the slot is admitted.
    bool is_starting_ = true;
    bool is_admitted_ = false;
    std::list<Slot*>::iterator position_;
    UsageByAddress::iterator usage_;
    Usage own_;
    std::function<void()> evict_;
};

}  // namespace qv::net
