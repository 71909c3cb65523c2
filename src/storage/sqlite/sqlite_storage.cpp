#include "storage/sqlite/sqlite_storage.h"

#include <chrono>

#include "base/log.h"
#include "storage/queries.h"
#include "storage/sqlite/connection.h"
#include "storage/sqlite/schema.h"

namespace qv {

namespace {

sql::PoolLimits limits(const std::string& path) {
    sql::PoolLimits limits{.connections = 5, .exclusive_writes = true};
    if (path.find(":memory:") != path.npos) {
        // An in-memory database exists only within its single connection.
        limits.connections = 1;
        limits.idle = limits.lifetime = std::chrono::years(100);
    }
    return limits;
}

// The path may be mistyped, or relative to another directory than before.
void warn_if_new(sql::Connection& db) {
    const auto path = db.one<std::string>(
        "SELECT file FROM pragma_database_list WHERE name = 'main' AND file <> '' "
        "AND NOT EXISTS (SELECT 1 FROM sqlite_master)");
    if (path) log::warn("No database found, creating a new one", {{"path", *path}});
}

// Another program, such as a backup, may keep the database locked for longer than a statement
// waits.
void migrate_when_unlocked(sql::Database& database) {
    for (;;) {
        try {
            return database.transaction([](sql::Connection& db) {
                warn_if_new(db);
                sql::migrate_sqlite(db);
            });
        } catch (const StorageError& error) {
            if (error.detail != "database is locked") throw;
            log::warn("Another program has locked the database, waiting for it");
        }
    }
}

}  // namespace

SqliteStorage::SqliteStorage(const std::string& path)
    : Storage(pool_),
      pool_([path] { return std::make_unique<sql::SqliteConnection>(path); }, limits(path)) {
    run_migration("Migration error: ", [this] { migrate_when_unlocked(pool_); });
    log::info("SQLite migrations complete");
}

std::vector<std::string> SqliteStorage::get_tables() {
    return database_.all<std::string>(
        "SELECT name FROM sqlite_master WHERE type = 'table' ORDER BY name");
}

std::unique_ptr<sql::Connection> SqliteStorage::snapshot() {
    return database_.read(
        [](sql::Connection& db) { return static_cast<sql::SqliteConnection&>(db).snapshot(); });
}

sql::Value SqliteStorage::timestamp_value(std::optional<Time> time) const {
    if (!time) return nullptr;
    return rfc3339_offset(*time);
}

}  // namespace qv
