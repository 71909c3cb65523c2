#pragma once

#include <cstddef>
#include <functional>
#include <vector>

#include "storage/storage.h"
#include "sync/protocol/events.h"

namespace qv::sync {

// The offline queue: events that wait in the bot's store until the master is reachable. All
// operations throw StorageError.
class SyncQueue {
public:
    // Throws net::HttpError when the events were not delivered.
    using Send = std::function<void(std::vector<EventPayload>)>;

    // Bots that share a store need different ids.
    SyncQueue(Storage& storage, Storage::Id bot_id) : storage_(storage), bot_id_(bot_id) {}

    // Stores all events or none.
    void enqueue(const std::vector<EventPayload>& events);

    // Sends the oldest unsent events, at most `limit`, and marks them as sent. Returns the number
    // of rows done, including those that do not parse and are skipped. When `send` throws, the rows
    // stay unsent and the exception passes. Rows that could not be marked are marked by the next
    // call.
    std::size_t drain_batch(std::size_t limit, const Send& send);

    // Deletes the rows that were sent more than that many days ago.
    void prune(std::uint32_t days);

private:
    void mark_sent();
    void count_retry(Storage::Id id);

    Storage& storage_;
    const Storage::Id bot_id_;
    std::vector<Storage::Id> sent_;  // not marked yet
};

}  // namespace qv::sync
