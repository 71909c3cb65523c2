// The store's overhead: each operation is compared with the same statement sent through the
// database's client library.
#include <benchmark/benchmark.h>
#include <mysql.h>
#include <sqlite3.h>

#include <string>

#include "failure.h"
#include "model/chat.h"
#include "storage/create_storage.h"
#include "storage/dsn.h"
#include "support/mariadb.h"
#include "support/temp_dir.h"

namespace qv {
namespace {

constexpr std::string_view guid = "0123456789ABCDEF0123456789ABCDEF";
constexpr std::string_view message = "hello everybody, ready for the next map?";

constexpr std::string_view select_player =
    "SELECT id, guid, pbid, name, ip, greeting, login, password, group_bits, auto_login, time_add, "
    "time_edit, last_visit, auth FROM clients WHERE guid = ?";
constexpr std::string_view insert_line =
    "INSERT INTO chat_messages (client_id, client_name, channel, message, time_add, server_id) "
    "VALUES (?, 'anna', 'SAY', ?, '2025-06-15 15:06:40', NULL)";

// A store with a few hundred players, one of whom the benchmarks use.
struct PopulatedStore {
    explicit PopulatedStore(std::string connection)
        : dsn(std::move(connection)), store(create_storage(dsn)) {
        for (int i = 0; i < 300; ++i) store->save_client(Client("guid " + std::to_string(i), "x"));
        Client anna(std::string(guid), "anna");
        anna.ip = "10.0.0.1";
        anna.greeting = "welcome back";
        anna.last_visit = now();
        player = store->save_client(anna);
    }
    std::string dsn;
    std::unique_ptr<Storage> store;
    Storage::Id player;
};

PopulatedStore& sqlite() {
    static const test::TempDir directory;
    static PopulatedStore populated("sqlite://" + (directory / "store.db").string());
    return populated;
}

PopulatedStore& mariadb() {
    static PopulatedStore populated(test::MariaDb::shared().new_database());
    return populated;
}

void reads_player(benchmark::State& state, PopulatedStore& populated) {
    for (auto _ : state) benchmark::DoNotOptimize(populated.store->get_client_by_guid(guid));
}

void saves_line(benchmark::State& state, PopulatedStore& populated) {
    for (auto _ : state) {
        ChatMessage line;
        line.client_id = populated.player;
        line.client_name = "anna";
        line.channel = "SAY";
        line.message = message;
        populated.store->save_chat_message(line);
    }
}

// One prepared statement of a bare SQLite connection.
class BareSqlite {
public:
    explicit BareSqlite(std::string_view text) {
        sqlite3_open(parse_dsn(sqlite().dsn).database.c_str(), &database_);
        sqlite3_exec(database_, "PRAGMA foreign_keys = ON", nullptr, nullptr, nullptr);
        sqlite3_prepare_v2(database_, text.data(), static_cast<int>(text.size()), &statement,
                           nullptr);
    }
    ~BareSqlite() {
        sqlite3_finalize(statement);
        sqlite3_close(database_);
    }
    void bind(int place, std::string_view text) {
        sqlite3_bind_text(statement, place, text.data(), static_cast<int>(text.size()),
                          SQLITE_STATIC);
    }

    sqlite3_stmt* statement = nullptr;

private:
    sqlite3* database_ = nullptr;
};

void sqlite_reads_player(benchmark::State& state) {
    reads_player(state, sqlite());
}

void sqlite_reads_player_bare(benchmark::State& state) {
    BareSqlite bare(select_player);
    for (auto _ : state) {
        bare.bind(1, guid);
        if (sqlite3_step(bare.statement) != SQLITE_ROW) bench::fail(state, "no row");
        for (int column = 0; column < 14; ++column) {
            benchmark::DoNotOptimize(sqlite3_column_text(bare.statement, column));
        }
        sqlite3_reset(bare.statement);
    }
}

void sqlite_saves_line(benchmark::State& state) {
    saves_line(state, sqlite());
}

void sqlite_saves_line_bare(benchmark::State& state) {
    BareSqlite bare(insert_line);
    for (auto _ : state) {
        sqlite3_bind_int64(bare.statement, 1, sqlite().player);
        bare.bind(2, message);
        if (sqlite3_step(bare.statement) != SQLITE_DONE) bench::fail(state, "not stored");
        sqlite3_reset(bare.statement);
    }
}

// One prepared statement of a bare MariaDB connection, with a number or a text as first value.
class BareMariaDb {
public:
    explicit BareMariaDb(std::string_view text) : connection_(mysql_init(nullptr)) {
        const DsnComponents dsn = parse_dsn(mariadb().dsn);
        const mysql_protocol_type tcp = MYSQL_PROTOCOL_TCP;
        mysql_options(connection_, MYSQL_OPT_PROTOCOL, &tcp);
        mysql_real_connect(connection_, dsn.host.c_str(), dsn.user->c_str(), dsn.password->c_str(),
                           dsn.database.c_str(), *dsn.port, nullptr, 0);
        statement = mysql_stmt_init(connection_);
        mysql_stmt_prepare(statement, text.data(), text.size());
    }
    ~BareMariaDb() {
        mysql_stmt_close(statement);
        mysql_close(connection_);
    }

    MYSQL_STMT* statement;

private:
    MYSQL* connection_;
};

MYSQL_BIND text_bind(std::string_view text) {
    MYSQL_BIND bind{};
    bind.buffer_type = MYSQL_TYPE_STRING;
    bind.buffer = const_cast<char*>(text.data());
    bind.buffer_length = text.size();
    return bind;
}

void mariadb_reads_player(benchmark::State& state) {
    reads_player(state, mariadb());
}

void mariadb_reads_player_bare(benchmark::State& state) {
    BareMariaDb bare(select_player);
    char cells[14][64];
    MYSQL_BIND results[14]{};
    for (int column = 0; column < 14; ++column) {
        results[column].buffer_type = MYSQL_TYPE_STRING;
        results[column].buffer = cells[column];
        results[column].buffer_length = sizeof cells[column];
    }
    mysql_stmt_bind_result(bare.statement, results);
    for (auto _ : state) {
        MYSQL_BIND value = text_bind(guid);
        mysql_stmt_bind_param(bare.statement, &value);
        mysql_stmt_execute(bare.statement);
        if (mysql_stmt_fetch(bare.statement) != 0) bench::fail(state, "no row");
        mysql_stmt_free_result(bare.statement);
    }
}

void mariadb_saves_line(benchmark::State& state) {
    saves_line(state, mariadb());
}

void mariadb_saves_line_bare(benchmark::State& state) {
    BareMariaDb bare(insert_line);
    for (auto _ : state) {
        MYSQL_BIND values[2] = {{}, text_bind(message)};
        values[0].buffer_type = MYSQL_TYPE_LONGLONG;
        values[0].buffer = &mariadb().player;
        mysql_stmt_bind_param(bare.statement, values);
        if (mysql_stmt_execute(bare.statement) != 0) bench::fail(state, "not stored");
    }
}

BENCHMARK(sqlite_reads_player_bare)->UseRealTime();
BENCHMARK(sqlite_reads_player)->UseRealTime();
BENCHMARK(sqlite_saves_line_bare)->UseRealTime();
BENCHMARK(sqlite_saves_line)->UseRealTime();
BENCHMARK(mariadb_reads_player_bare)->UseRealTime();
BENCHMARK(mariadb_reads_player)->UseRealTime();
BENCHMARK(mariadb_saves_line_bare)->UseRealTime();
BENCHMARK(mariadb_saves_line)->UseRealTime();

}  // namespace
}  // namespace qv

int main(int argc, char** argv) {
    return qv::bench::run_all(argc, argv);
}
