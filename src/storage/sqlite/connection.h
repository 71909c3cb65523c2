#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "storage/sql/connection.h"

struct sqlite3;

namespace qv::sql {

// A connection to a SQLite database: a file path, created if missing, or ":memory:". Options may
// follow a "?", as in "qv.db?mode=ro". Foreign keys are enforced, and a statement waits up to 15
// seconds for a lock held by another process, such as the backup of a large database.
class SqliteConnection : public Connection {
public:
    explicit SqliteConnection(const std::string& path);
    ~SqliteConnection() override;

    bool usable() override { return true; }
    // Takes the write lock immediately: upgrading a read lock later can fail.
    void begin() override { execute("BEGIN IMMEDIATE"); }
    void commit() override { execute("COMMIT"); }
    void roll_back() noexcept override;
    bool in_transaction() override;
    std::string_view lock_clause() const override { return {}; }  // the whole database is locked

    void run_once(const std::string& text) override;

    // A consistent copy of the database, in a private temporary file that is deleted with the
    // returned connection.
    std::unique_ptr<Connection> snapshot();

protected:
    std::unique_ptr<Statement> prepare(std::string_view text) override;
    std::uint64_t rows_written() override;
    std::int64_t last_id() override;
    std::string on_conflict(const Columns& columns) override;

private:
    SqliteConnection() = default;

    sqlite3* database_ = nullptr;
};

}  // namespace qv::sql
