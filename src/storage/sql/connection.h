#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "storage/sql/columns.h"
#include "storage/sql/row.h"
#include "storage/sql/statement.h"
#include "storage/storage.h"

namespace qv::sql {

// A statement that was not executed and may be retried: the connection was already lost, or the
// database aborted it in favour of another writer.
class Interrupted : public StorageError {
public:
    explicit Interrupted(std::string_view detail) : StorageError(Kind::QueryFailed, detail) {}
};

// A database connection, used by one thread at a time. Calls throw StorageError with the database's
// message. Prepared statements are cached.
class Connection {
public:
    virtual ~Connection() = default;

    // False when the connection has broken and must be replaced.
    virtual bool usable() = 0;
    virtual void begin() = 0;
    virtual void commit() = 0;
    virtual void roll_back() noexcept = 0;
    // Whether a transaction is open. Some errors, such as a full disk, roll it back.
    virtual bool in_transaction() = 0;
    // The suffix that makes a SELECT lock its rows until the transaction ends.
    virtual std::string_view lock_clause() const = 0;

    // Runs a statement without parameters and does not cache it.
    virtual void run_once(const std::string& text) = 0;

    // Runs a statement that returns no rows. Returns the number of affected rows.
    template <class... V>
    std::uint64_t execute(std::string_view text, const V&... values) {
        const std::array<Value, sizeof...(V)> bound{Value(values)...};
        return run(text, bound);
    }
    std::uint64_t run(std::string_view text, std::span<const Value> values);

    template <class T, class... V>
    std::optional<T> one(std::string_view text, const V&... values) {
        const std::array<Value, sizeof...(V)> bound{Value(values)...};
        const Running running(statement(text), bound);
        if (!running.rows.next()) return std::nullopt;
        return read_row<T>(running.rows);
    }

    template <class T, class... V>
    std::vector<T> all(std::string_view text, const V&... values) {
        const std::array<Value, sizeof...(V)> bound{Value(values)...};
        return rows<T>(text, bound);
    }
    template <class T>
    std::vector<T> rows(std::string_view text, std::span<const Value> values) {
        const Running running(statement(text), values);
        std::vector<T> rows;
        while (running.rows.next()) rows.push_back(read_row<T>(running.rows));
        return rows;
    }

    // Passes the rows one at a time, for results that may not fit into memory. The function
    // must not use this connection.
    void for_each_row(std::string_view text, const std::function<void(Statement&)>& use);

    // Inserts a row and returns its id.
    std::int64_t insert(std::string_view table, const Columns& columns);
    void update(std::string_view table, const Columns& columns, std::int64_t id);
    // Inserts a row, or changes the one with the same key.
    void upsert(std::string_view table, const Columns& columns);

protected:
    virtual std::unique_ptr<Statement> prepare(std::string_view text) = 0;
    virtual std::uint64_t rows_written() = 0;  // by the latest statement
    virtual std::int64_t last_id() = 0;        // given by the latest insert
    // The clause that makes an insert an upsert.
    virtual std::string on_conflict(const Columns& columns) = 0;

    // Releases the cached statements; must be called before the connection closes.
    void drop_statements() { statements_.clear(); }

private:
    // Finishes a started statement on scope exit.
    struct Running {
        explicit Running(Statement& statement) : rows(statement) {}
        Running(Statement& statement, std::span<const Value> values) : Running(statement) {
            rows.start(values);
        }
        ~Running() { rows.finish(); }
        Statement& rows;
    };
    struct Hash : std::hash<std::string_view> {
        using is_transparent = void;
    };

    Statement& statement(std::string_view text);
    std::uint64_t write(std::string_view text, const Columns& columns,
                        std::optional<std::int64_t> id = {});

    std::unordered_map<std::string, std::unique_ptr<Statement>, Hash, std::equal_to<>> statements_;
};

// A transaction that rolls back on destruction unless it was committed.
class Transaction {
public:
    explicit Transaction(Connection& connection) : connection_(connection) { connection_.begin(); }
    ~Transaction() {
        if (open_) connection_.roll_back();
    }
    Transaction(const Transaction&) = delete;
    Transaction& operator=(const Transaction&) = delete;

    void commit() {
        connection_.commit();
        open_ = false;
    }

private:
    Connection& connection_;
    bool open_ = true;
};

}  // namespace qv::sql
