#include <chrono>
#include <tuple>

#include "model/fleet.h"
#include "model/pushed.h"
#include "storage/records.h"
#include "storage/sql_storage.h"

namespace qv {

using sql::select;

void SqlStorage::set_unpushed_group_bits(Id client_id, std::uint64_t group_bits) {
    database_.transaction([&](sql::Connection& db) {
        db.update("clients", {{"group_bits", group_bits}, {"time_edit", now()}}, client_id);
        db.upsert("unpushed_rights", {{"client_id", client_id, sql::Existing::Key}});
    });
}

std::vector<PushedPlayer> SqlStorage::get_unpushed_rights() {
    std::vector<PushedPlayer> players;
    for (auto& [guid, bits] : database_.all<std::tuple<std::string, std::int64_t>>(
             "SELECT guid, group_bits FROM clients WHERE id IN (SELECT client_id FROM "
             "unpushed_rights) LIMIT ?",
             max_pushed_players)) {
        players.push_back(
            {.guid = std::move(guid), .name = "", .group_bits = static_cast<std::uint64_t>(bits)});
    }
    return players;
}

void SqlStorage::mark_rights_pushed(const std::vector<PushedPlayer>& players) {
    database_.transaction([&](sql::Connection& db) {
        for (const PushedPlayer& player : players) {
            db.execute(
                "DELETE FROM unpushed_rights WHERE client_id IN "
                "(SELECT id FROM clients WHERE guid = ? AND group_bits = ?)",
                player.guid, player.group_bits.value_or(0));
        }
    });
}

Storage::Id SqlStorage::enqueue_sync(std::string_view entity_type, std::optional<Id> entity_id,
                                     std::string_view action, std::string_view payload,
                                     std::optional<Id> server_id) {
    return database_.insert("sync_queue", {{"entity_type", entity_type},
                                           {"entity_id", entity_id},
                                           {"action", action},
                                           {"payload", payload},
                                           {"server_id", server_id},
                                           {"created_at", now()}});
}

void SqlStorage::enqueue_sync_batch(std::string_view entity_type, std::string_view action,
                                    const std::vector<std::string>& payloads) {
    database_.transaction([&, at = now()](sql::Connection& db) {
        for (const std::string& payload : payloads) {
            db.insert("sync_queue", {{"entity_type", entity_type},
                                     {"action", action},
                                     {"payload", payload},
                                     {"created_at", at}});
        }
    });
}

std::vector<SyncQueueEntry> SqlStorage::dequeue_sync(std::int32_t limit) {
    const auto max_rows = limit < 0 ? std::numeric_limits<std::int64_t>::max() : limit;
    return database_.all<SyncQueueEntry>(
        select<SyncQueueEntry>("WHERE synced_at IS NULL ORDER BY id LIMIT ?"), max_rows);
}

void SqlStorage::mark_synced(const std::vector<Id>& ids) {
    if (ids.empty()) return;
    database_.transaction([&, at = now()](sql::Connection& db) {
        for (const Id id : ids) db.update("sync_queue", {{"synced_at", at}}, id);
    });
}

void SqlStorage::retry_sync(Id id) {
    database_.execute("UPDATE sync_queue SET retry_count = retry_count + 1 WHERE id = ?", id);
}

std::uint64_t SqlStorage::prune_synced(std::uint32_t older_than_days) {
    const std::chrono::days age(std::min(older_than_days, 36500u));
    return database_.execute("DELETE FROM sync_queue WHERE synced_at IS NOT NULL AND synced_at < ?",
                             now() - age);
}

}  // namespace qv
