#pragma once

#include <atomic>
#include <cstdint>
#include <stop_token>
#include <vector>

#include "base/queue.h"
#include "sync/client/master_link.h"
#include "sync/client/sync_queue.h"

namespace qv::sync {

// Delivers the bot's events to the master in order. While the master is away they move to the
// offline queue, and each connection drains that queue before newer events are sent. A batch whose
// answer is lost is sent again with the same timestamps, by which the master recognizes it.
class EventForwarder {
public:
    EventForwarder(MasterLink& link, SyncQueue& offline_queue);

    // Never waits. May be called from any thread.
    void add(EventPayload event);

    // After a stop request, stores the events that still wait and returns. A request in progress is
    // completed first, since cancelling it would leave open whether the master has its events.
    // exit_process() and restart_process() wait for the same.
    void run(const std::stop_token& stop);

private:
    std::vector<EventPayload> take(std::size_t limit, std::chrono::nanoseconds wait,
                                   const std::stop_token& stop);
    bool is_drained(const std::optional<Connection>& connection) const;
    void forward(const Connection& connection, const std::vector<EventPayload>& events);
    bool drain(const Connection& connection);  // whether more can be drained at once
    void send(const Connection& connection, std::vector<EventPayload> events);
    void store_waiting();  // only the events that are queued now
    // If the database refuses the events, they overtake the queued ones on the given connection.
    void store(const std::vector<EventPayload>& events,
               const std::optional<Connection>& connection = {});

    MasterLink& link_;
    SyncQueue& offline_queue_;
    Queue<EventPayload> waiting_;
    std::vector<EventPayload> refused_;  // by the database while the master was away
    std::atomic<std::size_t> dropped_ = 0;
    std::uint64_t drained_connection_ = 0;  // serial
    std::size_t drained_rows_ = 0;
    bool drain_failed_ = false;  // and was logged
    bool store_failed_ = false;  // and was logged
};

}  // namespace qv::sync
