#include "storage/mysql/mysql_storage.h"

#include <atomic>
#include <chrono>
#include <exception>
#include <memory>
#include <system_error>

#include "base/log.h"
#include "base/thread.h"
#include "storage/mysql/connection.h"
#include "storage/mysql/schema.h"
#include "storage/queries.h"

namespace qv {

namespace {

// Clears the flag once the server accepts a connection.
void await_server(const sql::Pool::Connect& connect,
                  const std::shared_ptr<std::atomic<bool>>& is_silent) try {
    // Nothing waits for this thread, because an attempt to connect can take 10 seconds.
    start_thread("database", [connect, store = std::weak_ptr(is_silent)](const auto& stop) {
        while (const auto flag = store.lock()) {
            try {
                connect();
                *flag = false;
                return;
            } catch (const std::exception&) {
                sleep_for(std::chrono::seconds(1), stop);
            }
        }
    }).detach();
} catch (const std::system_error&) {
    *is_silent = false;  // no thread could be started
}

// After an attempt that failed slowly, the returned function fails at once until the server accepts
// a connection again. Otherwise each call of the store would wait for a server that hangs.
sql::Pool::Connect fail_fast(sql::Pool::Connect connect) {
    return [connect = std::move(connect), is_silent = std::make_shared<std::atomic<bool>>(false)] {
        if (*is_silent) {
            throw StorageError(StorageError::Kind::ConnectionFailed, "the server does not answer");
        }
        using Clock = std::chrono::steady_clock;
        const auto deadline = Clock::now() + std::chrono::seconds(1);
        try {
            return connect();
        } catch (const StorageError&) {
            // An unreachable host can fail before the time limit; a refusal takes milliseconds.
            if (Clock::now() > deadline && !is_silent->exchange(true)) {
                await_server(connect, is_silent);
            }
            throw;
        }
    };
}

}  // namespace

MysqlStorage::MysqlStorage(const DsnComponents& dsn, std::chrono::seconds migration_timeout)
    : Storage(pool_),
      pool_(fail_fast([dsn] { return std::make_unique<sql::MysqlConnection>(dsn); }),
            {.connections = 10}) {
    sql::MysqlConnection connection(dsn, migration_timeout);
    run_migration("MySQL migration error: ", [&] { sql::migrate_mysql(connection); });
    log::info("MySQL migrations complete");
}

std::vector<std::string> MysqlStorage::get_tables() {
    return database_.all<std::string>(
        "SELECT table_name FROM information_schema.tables WHERE table_schema = DATABASE() "
        "ORDER BY table_name");
}

}  // namespace qv
