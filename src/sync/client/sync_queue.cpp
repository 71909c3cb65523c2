#include "sync/client/sync_queue.h"

#include "base/log.h"
#include "model/fleet.h"
#include "net/http_client.h"
#include "record/json.h"

namespace qv::sync {

void SyncQueue::enqueue(const std::vector<EventPayload>& events) {
    if (events.empty()) return;
    std::vector<std::string> payloads;
    for (const EventPayload& event : events) payloads.push_back(record::to_json(event));
    storage_.enqueue_sync_batch("event", "create", payloads, bot_id_);
    log::debug("Enqueued sync item",
               {{"count", events.size()}, {"entity_type", "event"}, {"action", "create"}});
}

std::size_t SyncQueue::drain_batch(std::size_t limit, const Send& send) {
    mark_sent();
    std::vector<Storage::Id> ids;
    std::vector<EventPayload> events;
    for (const SyncQueueEntry& row :
         storage_.dequeue_sync(static_cast<std::int32_t>(limit), bot_id_)) {
        ids.push_back(row.id);
        try {
            events.push_back(record::from_json<EventPayload>(row.payload));
        } catch (const record::ReadError& error) {
            log::warn("Skipping unreadable queued item", {{"id", row.id}, {"error", error.what()}});
        }
    }
    if (ids.empty()) return 0;

    try {
        if (!events.empty()) send(std::move(events));
    } catch (const net::HttpError& error) {
        log::warn("Failed to send queued item, will retry",
                  {{"id", ids.front()}, {"error", error.what()}});
        count_retry(ids.front());
        throw;
    }
    sent_ = ids;
    mark_sent();
    return ids.size();
}

void SyncQueue::mark_sent() {
    if (sent_.empty()) return;
    storage_.mark_synced(sent_);
    log::debug("Marked sync items as synced", {{"count", sent_.size()}});
    sent_.clear();
}

// Must not throw: the caller has to see the failed delivery, or newer events would overtake.
void SyncQueue::count_retry(Storage::Id id) try {
    storage_.retry_sync(id);
} catch (const StorageError& error) {
    log::debug("Failed to count a retry", {{"id", id}, {"error", error.what()}});
}

void SyncQueue::prune(std::uint32_t days) {
    if (const auto count = storage_.prune_synced(days)) {
        log::debug("Pruned old sync queue entries", {{"count", count}, {"older_than_days", days}});
    }
}

}  // namespace qv::sync
