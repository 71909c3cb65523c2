#include <chrono>

#include "model/fleet.h"
#include "storage/queries.h"

namespace qv {

using sql::select;

Storage::Id Storage::enqueue_sync(std::string_view entity_type, std::optional<Id> entity_id,
                                  std::string_view action, std::string_view payload,
                                  std::optional<Id> server_id) {
    return database_.insert("sync_queue", {{"entity_type", entity_type},
                                           {"entity_id", entity_id},
                                           {"action", action},
                                           {"payload", payload},
                                           {"server_id", server_id},
                                           {"created_at", now()}});
}

void Storage::enqueue_sync_batch(std::string_view entity_type, std::string_view action,
                                 const std::vector<std::string>& payloads, Id server_id) {
    database_.transaction([&, at = now()](sql::Connection& db) {
        for (const std::string& payload : payloads) {
            db.insert("sync_queue", {{"entity_type", entity_type},
                                     {"action", action},
                                     {"payload", payload},
                                     {"server_id", server_id},
                                     {"created_at", at}});
        }
    });
}

std::vector<SyncQueueEntry> Storage::dequeue_sync(std::int32_t limit, std::optional<Id> server_id) {
    const auto max_rows = limit < 0 ? std::numeric_limits<std::int64_t>::max() : limit;
    return database_.all<SyncQueueEntry>(
        select<SyncQueueEntry>(
            "WHERE synced_at IS NULL AND COALESCE(server_id = ?, 1) ORDER BY id LIMIT ?"),
        server_id, max_rows);
}

void Storage::mark_synced(const std::vector<Id>& ids) {
    if (ids.empty()) return;
    database_.transaction([&, at = now()](sql::Connection& db) {
        for (const Id id : ids) db.update("sync_queue", {{"synced_at", at}}, id);
    });
}

void Storage::retry_sync(Id id) {
    database_.execute("UPDATE sync_queue SET retry_count = retry_count + 1 WHERE id = ?", id);
}

std::uint64_t Storage::prune_synced(std::uint32_t older_than_days) {
    const std::chrono::days age(std::min(older_than_days, 36500u));
    return database_.execute("DELETE FROM sync_queue WHERE synced_at IS NOT NULL AND synced_at < ?",
                             now() - age);
}

}  // namespace qv
