#include "storage/mysql/connection.h"

#include <errmsg.h>
#include <mysqld_error.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>

#include <algorithm>
#include <array>
#include <cerrno>

#include "storage/mysql/statement.h"

// Exported by the client library, but declared in none of its installed headers.
extern "C" int ma_pvio_register_callback(my_bool add,
                                         void (*callback)(int is_write, MYSQL* connection,
                                                          const unsigned char* data,
                                                          std::size_t size));

namespace qv::sql {

namespace {

// The server's default may have autocommit off.
constexpr const char* session =
    "SET autocommit = 1, time_zone = '+00:00', lc_messages = 'en_US', "
    "sql_mode = 'STRICT_TRANS_TABLES,PIPES_AS_CONCAT,NO_BACKSLASH_ESCAPES,NO_AUTO_VALUE_ON_ZERO'";

constexpr unsigned connection_killed = 1927;  // MariaDB's code for a closed idle connection
constexpr unsigned idle_timeout = 4031;       // MySQL's

// Detects an unreachable server after 40 seconds, even on an idle connection or without a timeout.
void enable_keepalive(int socket) {
    const auto set = [&](int level, int option, int value) {
        ::setsockopt(socket, level, option, &value, sizeof value);
    };
    set(SOL_SOCKET, SO_KEEPALIVE, 1);
    set(IPPROTO_TCP, TCP_KEEPIDLE, 20);
    set(IPPROTO_TCP, TCP_KEEPINTVL, 10);
    set(IPPROTO_TCP, TCP_KEEPCNT, 2);
    set(IPPROTO_TCP, TCP_USER_TIMEOUT, 40'000);
}

// Once TLS was requested, the library's caching_sha2_password takes every connection for encrypted,
// and would send the password in plain text to a server without TLS. The server's capabilities are
// known before the first write.
void disable_unsupported_tls(int is_write, MYSQL* connection, const unsigned char*, std::size_t) {
    if (is_write && !(connection->server_capabilities & CLIENT_SSL)) {
        connection->options.use_ssl = 0;
    }
}

}  // namespace

MysqlConnection::MysqlConnection(const DsnComponents& dsn, std::chrono::seconds io_timeout) {
    // Not thread-safe; the static initialization runs it once.
    [[maybe_unused]] static const bool started =
        mysql_library_init(0, nullptr, nullptr) == 0 &&
        ma_pvio_register_callback(1, disable_unsupported_tls) == 0;

    mysql_init(&connection_);
    const unsigned seconds = 10;
    const mysql_protocol_type tcp = MYSQL_PROTOCOL_TCP;  // also for "localhost"
    const my_bool yes = 1;
    const my_bool no = 0;
    mysql_options(&connection_, MYSQL_OPT_CONNECT_TIMEOUT, &seconds);
    mysql_options(&connection_, MYSQL_INIT_COMMAND, session);
    if (io_timeout != no_timeout) {
        const auto io_seconds = static_cast<unsigned>(io_timeout.count());
        // The server must give up first, or it would carry out a statement that was reported as
        // failed.
        const std::string lock_timeout = fmt::format(
            "SET innodb_lock_wait_timeout = {0}, lock_wait_timeout = {0}", io_seconds / 2);
        mysql_options(&connection_, MYSQL_INIT_COMMAND, lock_timeout.c_str());
        mysql_options(&connection_, MYSQL_OPT_READ_TIMEOUT, &io_seconds);
        mysql_options(&connection_, MYSQL_OPT_WRITE_TIMEOUT, &io_seconds);
    }
    mysql_options(&connection_, MYSQL_OPT_PROTOCOL, &tcp);
    // Use TLS if the server offers it, since some require it. Despite the option's name, the
    // library falls back to plain text.
    mysql_options(&connection_, MYSQL_OPT_SSL_ENFORCE, &yes);
    mysql_options(&connection_, MYSQL_OPT_SSL_VERIFY_SERVER_CERT, &no);
    mysql_options(&connection_, MYSQL_SET_CHARSET_NAME, "utf8mb4");
    const auto text = [](const std::optional<std::string>& value) {
        return value ? value->c_str() : nullptr;
    };
    const char* const database = dsn.database.empty() ? nullptr : dsn.database.c_str();
    // CLIENT_FOUND_ROWS: an UPDATE counts matched rows, not only changed ones.
    if (!mysql_real_connect(&connection_, dsn.host.c_str(), text(dsn.user), text(dsn.password),
                            database, dsn.port.value_or(3306), nullptr, CLIENT_FOUND_ROWS)) {
        const std::string reason = mysql_error(&connection_);
        mysql_close(&connection_);
        throw StorageError(StorageError::Kind::ConnectionFailed, reason);
    }
    enable_keepalive(static_cast<int>(mysql_get_socket(&connection_)));
}

MysqlConnection::~MysqlConnection() {
    drop_statements();
    mysql_close(&connection_);
}

bool MysqlConnection::usable() {
    if (broken_) return false;
    // The server never sends unsolicited data, so a readable socket means that it has disconnected.
    pollfd socket{
        .fd = static_cast<int>(mysql_get_socket(&connection_)), .events = POLLIN, .revents = 0};
    return poll(&socket, 1, 0) == 0;
}

void MysqlConnection::fail(unsigned code, const char* text) {
    constexpr std::array lost{CR_SERVER_GONE_ERROR, CR_SERVER_LOST, CR_SERVER_LOST_EXTENDED,
                              CR_SSL_CONNECTION_ERROR};
    constexpr std::array<unsigned, 5> retryable{CR_SERVER_GONE_ERROR, ER_LOCK_DEADLOCK,
                                                connection_killed, idle_timeout, ER_CHECKREAD};
    const bool is_lost = std::ranges::find(lost, static_cast<int>(code)) != lost.end();
    // After a lock timeout the transaction is still open, but the rest of it would wait as long.
    if (is_lost || code == connection_killed || code == idle_timeout ||
        code == ER_LOCK_WAIT_TIMEOUT) {
        broken_ = true;
    }
    // Retrying after a timeout would multiply the wait.
    if (is_lost && errno == ETIMEDOUT) throw StorageError(StorageError::Kind::QueryFailed, text);
    // The server rolls back an open transaction when the connection is lost.
    if ((is_lost && in_transaction_) || std::ranges::find(retryable, code) != retryable.end()) {
        throw Interrupted(text);
    }
    throw StorageError(StorageError::Kind::QueryFailed, text);
}

void MysqlConnection::begin() {
    run_once("START TRANSACTION");
    in_transaction_ = true;
}

void MysqlConnection::commit() {
    // If the connection is lost during COMMIT, the outcome is unknown and a retry is not safe.
    in_transaction_ = false;
    run_once("COMMIT");
}

void MysqlConnection::roll_back() noexcept {
    in_transaction_ = false;
    if (!broken_ && mysql_rollback(&connection_) != 0) broken_ = true;
}

bool MysqlConnection::in_transaction() {
    if (broken_) return false;
    run_once("DO 0");  // the reply to a failed statement does not carry the server's status
    return (connection_.server_status & SERVER_STATUS_IN_TRANS) != 0;
}

void MysqlConnection::run_once(const std::string& text) {
    if (mysql_real_query(&connection_, text.data(), text.size()) != 0) {
        fail(mysql_errno(&connection_), mysql_error(&connection_));
    }
}

std::unique_ptr<Statement> MysqlConnection::prepare(std::string_view text) {
    return std::make_unique<MysqlStatement>(*this, text);
}

std::string MysqlConnection::on_conflict(const Columns& columns) {
    std::string changes;
    const auto add = [&](std::string change) {
        if (!changes.empty()) changes += ", ";
        changes += std::move(change);
    };
    for (const Column& column : columns) {
        if (column.existing == Existing::Replace) {
            add(fmt::format("{0} = VALUES({0})", column.name));
        } else if (column.existing == Existing::KeepIfAbsent) {
            add(fmt::format("{0} = COALESCE(VALUES({0}), {0})", column.name));
        }
    }
    // The clause needs at least one assignment, so add a no-op.
    if (changes.empty()) add(fmt::format("{0} = {0}", columns.front().name));
    return " ON DUPLICATE KEY UPDATE " + changes;
}

}  // namespace qv::sql
