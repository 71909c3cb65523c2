#include "storage/sqlite/connection.h"

#include <sqlite3.h>

#include <type_traits>

namespace qv::sql {

namespace {

[[noreturn]] void fail(sqlite3* database) {
    throw StorageError(StorageError::Kind::QueryFailed, sqlite3_errmsg(database));
}

class SqliteStatement : public Statement {
public:
    SqliteStatement(sqlite3* database, std::string_view text) : database_(database) {
        if (sqlite3_prepare_v3(database, text.data(), static_cast<int>(text.size()),
                               SQLITE_PREPARE_PERSISTENT, &statement_, nullptr) != SQLITE_OK) {
            fail(database);
        }
    }
    ~SqliteStatement() override { sqlite3_finalize(statement_); }
    SqliteStatement(const SqliteStatement&) = delete;
    SqliteStatement& operator=(const SqliteStatement&) = delete;

    void start(std::span<const Value> values) override {
        int index = 0;
        for (const Value& value : values) {
            ++index;
            const int result = value.visit([&](auto content) { return bind(index, content); });
            if (result != SQLITE_OK) fail(database_);
        }
    }

    bool next() override {
        const int result = sqlite3_step(statement_);
        if (result != SQLITE_ROW && result != SQLITE_DONE) fail(database_);
        return result == SQLITE_ROW;
    }

    void finish() noexcept override { sqlite3_reset(statement_); }

    bool is_null(int column) override { return type(column) == SQLITE_NULL; }

    std::optional<std::int64_t> integer(int column) override {
        if (type(column) != SQLITE_INTEGER && type(column) != SQLITE_FLOAT) return std::nullopt;
        return sqlite3_column_int64(statement_, column);
    }

    std::optional<double> real(int column) override {
        if (type(column) != SQLITE_INTEGER && type(column) != SQLITE_FLOAT) return std::nullopt;
        return sqlite3_column_double(statement_, column);
    }

    std::optional<std::string_view> text(int column) override {
        const auto* start = reinterpret_cast<const char*>(sqlite3_column_text(statement_, column));
        if (!start) return std::nullopt;
        return std::string_view(start,
                                static_cast<std::size_t>(sqlite3_column_bytes(statement_, column)));
    }

private:
    int type(int column) { return sqlite3_column_type(statement_, column); }

    int bind(int index, std::nullptr_t) { return sqlite3_bind_null(statement_, index); }
    int bind(int index, std::int64_t number) {
        return sqlite3_bind_int64(statement_, index, number);
    }
    int bind(int index, double number) { return sqlite3_bind_double(statement_, index, number); }
    int bind(int index, std::string_view text) {
        // An empty view may have a null pointer, which would bind NULL.
        return sqlite3_bind_text64(statement_, index, text.empty() ? "" : text.data(), text.size(),
                                   SQLITE_STATIC, SQLITE_UTF8);
    }

    sqlite3* const database_;
    sqlite3_stmt* statement_ = nullptr;
};

// The file name for SQLite. Options require its URI form, in which special characters of the path
// are percent-encoded.
std::string file_name(const std::string& path) {
    const auto options = path.find('?');
    if (options == std::string::npos) return path;
    std::string uri = "file:";
    for (const char c : path.substr(0, options)) {
        if (c == '%' || c == '#') {
            uri += fmt::format("%{:02X}", static_cast<unsigned>(c));
        } else {
            uri += c;
        }
    }
    return uri + path.substr(options);
}

}  // namespace

SqliteConnection::SqliteConnection(const std::string& path) {
    if (path.empty() || path.front() == '?') {
        // SQLite would use a temporary file and delete it on close.
        throw StorageError(StorageError::Kind::ConnectionFailed, "no file is named");
    }
    // They lock every allocation, so that concurrent queries wait for each other.
    [[maybe_unused]] static const int without_memory_statistics =
        sqlite3_config(SQLITE_CONFIG_MEMSTATUS, 0);
    constexpr int flags = SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE | SQLITE_OPEN_NOMUTEX;
    const std::string name = file_name(path);
    const int uri = name == path ? 0 : SQLITE_OPEN_URI;
    if (sqlite3_open_v2(name.c_str(), &database_, flags | uri, nullptr) != SQLITE_OK) {
        const std::string reason = database_ ? sqlite3_errmsg(database_) : "out of memory";
        sqlite3_close(database_);
        throw StorageError(StorageError::Kind::ConnectionFailed,
                           fmt::format("{}: {}", reason, path));
    }
    sqlite3_busy_timeout(database_, 15'000);
    sqlite3_db_config(database_, SQLITE_DBCONFIG_ENABLE_FKEY, 1, nullptr);
}

SqliteConnection::~SqliteConnection() {
    drop_statements();
    sqlite3_close(database_);
}

void SqliteConnection::roll_back() noexcept {
    // A failed commit may have rolled back already.
    if (in_transaction()) sqlite3_exec(database_, "ROLLBACK", nullptr, nullptr, nullptr);
}

bool SqliteConnection::in_transaction() {
    return sqlite3_get_autocommit(database_) == 0;
}

void SqliteConnection::run_once(const std::string& text) {
    if (sqlite3_exec(database_, text.c_str(), nullptr, nullptr, nullptr) != SQLITE_OK) {
        fail(database_);
    }
}

std::unique_ptr<Connection> SqliteConnection::snapshot() {
    std::unique_ptr<SqliteConnection> copy(new SqliteConnection);
    // For the empty name SQLite creates a file with mode 0600 and unlinks it at once.
    if (sqlite3_open("", &copy->database_) != SQLITE_OK) fail(copy->database_);
    sqlite3_backup* const backup = sqlite3_backup_init(copy->database_, "main", database_, "main");
    if (!backup) fail(copy->database_);
    // All pages in one step: a write between two steps would restart the backup.
    const int result = sqlite3_backup_step(backup, -1);
    sqlite3_backup_finish(backup);
    if (result != SQLITE_DONE) {
        throw StorageError(StorageError::Kind::QueryFailed, sqlite3_errstr(result));
    }
    return copy;
}

std::unique_ptr<Statement> SqliteConnection::prepare(std::string_view text) {
    return std::make_unique<SqliteStatement>(database_, text);
}

std::uint64_t SqliteConnection::rows_written() {
    return static_cast<std::uint64_t>(sqlite3_changes64(database_));
}

std::int64_t SqliteConnection::last_id() {
    return sqlite3_last_insert_rowid(database_);
}

std::string SqliteConnection::on_conflict(const Columns& columns) {
    std::string keys;
    std::string changes;
    const auto separate = [](std::string& list) {
        if (!list.empty()) list += ", ";
    };
    for (const Column& column : columns) {
        if (column.existing == Existing::Key) {
            separate(keys);
            keys += column.name;
        } else if (column.existing == Existing::Replace) {
            separate(changes);
            changes += fmt::format("{0} = excluded.{0}", column.name);
        } else if (column.existing == Existing::KeepIfAbsent) {
            separate(changes);
            changes += fmt::format("{0} = COALESCE(excluded.{0}, {0})", column.name);
        }
    }
    if (keys.empty()) return " ON CONFLICT DO NOTHING";
    if (changes.empty()) return fmt::format(" ON CONFLICT({}) DO NOTHING", keys);
    return fmt::format(" ON CONFLICT({}) DO UPDATE SET {}", keys, changes);
}

}  // namespace qv::sql
