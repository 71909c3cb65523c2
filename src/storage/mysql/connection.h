#pragma once

#include <mysql.h>

#include <chrono>
#include <memory>
#include <string>
#include <string_view>

#include "storage/dsn.h"
#include "storage/sql/connection.h"

namespace qv::sql {

// A TCP connection to a MySQL or MariaDB server. The port defaults to 3306, and an empty database
// name selects none. The session uses UTF-8, UTC, || for concatenation and no backslash escapes, so
// that it accepts the same statements as SQLite.
class MysqlConnection : public Connection {
public:
    static constexpr std::chrono::seconds no_timeout{0};

    // A statement fails, and the connection becomes unusable, when one read or write takes longer
    // than `io_timeout`.
    explicit MysqlConnection(const DsnComponents& dsn,
                             std::chrono::seconds io_timeout = std::chrono::seconds(10));
    ~MysqlConnection() override;

    bool usable() override;
    void begin() override;
    void commit() override;
    void roll_back() noexcept override;
    bool in_transaction() override;
    std::string_view lock_clause() const override { return " FOR UPDATE"; }
    void run_once(const std::string& text) override;

protected:
    std::unique_ptr<Statement> prepare(std::string_view text) override;
    std::uint64_t rows_written() override { return rows_written_; }
    std::int64_t last_id() override { return last_id_; }
    std::string on_conflict(const Columns& columns) override;

private:
    friend class MysqlStatement;

    // Throws the client library's error: Interrupted if a retry is safe.
    [[noreturn]] void fail(unsigned code, const char* text);

    MYSQL connection_;
    bool broken_ = false;
    bool in_transaction_ = false;
    std::uint64_t rows_written_ = 0;
    std::int64_t last_id_ = 0;
};

}  // namespace qv::sql
