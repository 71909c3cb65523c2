#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "storage/sql/connection.h"

struct sqlite3;

namespace qv::sql {

// A connection to a SQLite database: a file's path, created when missing, or ":memory:". Options
// may follow after "?", as in "qv.db?mode=ro". References between tables are enforced, and a
// statement waits up to 5 seconds for a lock that another process holds.
class SqliteConnection : public Connection {
public:
    explicit SqliteConnection(const std::string& path);
    ~SqliteConnection() override;

    bool usable() override { return true; }
    // The lock is taken at once: a transaction that reads first could not always get it later.
    void begin() override { execute("BEGIN IMMEDIATE"); }
    void commit() override { execute("COMMIT"); }
    void roll_back() noexcept override;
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
