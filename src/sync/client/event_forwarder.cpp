#include "sync/client/event_forwarder.h"

#include <utility>

#include "base/critical_section.h"
#include "base/log.h"
#include "base/thread.h"
#include "record/json.h"

namespace qv::sync {
namespace {

using namespace std::chrono_literals;

// Events pile up in memory only during one request, so for at most its time-out.
constexpr std::size_t memory_limit = 32768;
constexpr std::size_t batch_limit = 100;

}  // namespace

EventForwarder::EventForwarder(MasterLink& link, SyncQueue& offline_queue)
    : link_(link), offline_queue_(offline_queue), waiting_(memory_limit) {}

void EventForwarder::add(EventPayload event) {
    if (!waiting_.try_push(std::move(event))) ++dropped_;
}

void EventForwarder::run(const std::stop_token& stop) {
    std::optional<CriticalSection> critical;
    bool has_more = false;  // in the offline queue
    while (!stop.stop_requested()) {
        if (!critical) critical.emplace(CriticalSection::Priority::BelowExit);
        const auto events = take(batch_limit, has_more ? 0ms : 250ms, stop);
        const bool exit_waits = is_exit_pending();
        const auto connection = exit_waits ? std::nullopt : link_.connection();
        if (is_drained(connection)) {
            if (!events.empty()) forward(*connection, events);
        } else {
            store(events, connection);
            has_more = connection && drain(*connection);
        }
        if (const auto count = dropped_.exchange(0)) {
            log::warn("Sync event queue full, events dropped", {{"count", count}});
        }
        // With a slow disk the queue may never be empty, so an exit waits only for what is in it.
        if (exit_waits) store_waiting();
        if (exit_waits || (refused_.empty() && waiting_.size() == 0)) critical.reset();
    }
    store_waiting();
}

std::vector<EventPayload> EventForwarder::take(std::size_t limit, std::chrono::nanoseconds wait,
                                               const std::stop_token& stop) {
    if (!refused_.empty()) sleep_for(wait, stop);
    std::vector<EventPayload> events = std::exchange(refused_, {});
    while (events.size() < limit) {
        auto event = waiting_.pop_for(events.empty() ? wait : 0ms, stop);
        if (!event) break;
        events.push_back(*std::move(event));
    }
    return events;
}

bool EventForwarder::is_drained(const std::optional<Connection>& connection) const {
    return connection && connection->serial == drained_connection_;
}

void EventForwarder::forward(const Connection& connection,
                             const std::vector<EventPayload>& events) {
    try {
        send(connection, events);
    } catch (const net::HttpError& error) {
        log::warn("Failed to send event to master, queueing", {{"error", error.what()}});
        link_.set_lost(connection);
        store(events);
    }
}

// One batch per call, so that new events keep moving out of memory during a long drain.
bool EventForwarder::drain(const Connection& connection) {
    try {
        const std::size_t rows = offline_queue_.drain_batch(
            batch_limit, [&](auto events) { send(connection, std::move(events)); });
        drained_rows_ += rows;
        drain_failed_ = false;
        if (rows == batch_limit) return true;
        drained_connection_ = connection.serial;
    } catch (const net::HttpError&) {
        link_.set_lost(connection);
    } catch (const StorageError& error) {
        if (!std::exchange(drain_failed_, true))
            log::warn("Failed to drain queue", {{"error", error.what()}});
        return false;
    }
    if (drained_rows_ > 0) log::info("Drained queued sync items", {{"count", drained_rows_}});
    drained_rows_ = 0;
    return false;
}

void EventForwarder::send(const Connection& connection, std::vector<EventPayload> events) {
    const EventBatch batch{connection.server_id, std::move(events)};
    const auto response = link_.deliver("events", record::to_json(batch));
    if (!response.ok()) {
        log::warn("Master refused events",
                  {{"status", response.status}, {"count", batch.events.size()}});
    }
}

void EventForwarder::store_waiting() {
    store(take(refused_.size() + waiting_.size(), 0ms, {}));
    if (!refused_.empty()) log::error("Failed to queue events", {{"lost", refused_.size()}});
}

void EventForwarder::store(const std::vector<EventPayload>& events,
                           const std::optional<Connection>& connection) {
    drained_connection_ = 0;
    try {
        offline_queue_.enqueue(events);
        store_failed_ = false;
    } catch (const StorageError& error) {
        if (connection) return forward(*connection, events);
        if (!std::exchange(store_failed_, true))
            log::warn("Failed to queue events, will retry", {{"error", error.what()}});
        refused_ = events;
    }
}

}  // namespace qv::sync
