#include <gmock/gmock.h>
#include <sqlite3.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <csignal>
#include <future>
#include <thread>
#include <vector>

#include "base/file.h"
#include "base/log.h"
#include "model/alias.h"
#include "model/chat.h"
#include "model/fleet.h"
#include "model/group.h"
#include "model/pushed.h"
#include "storage/create_storage.h"
#include "storage/sqlite/connection.h"
#include "support/eventually.h"
#include "support/temp_dir.h"

namespace qv {

using namespace std::chrono_literals;
using testing::Contains;
using testing::StartsWith;

namespace {

class SqliteFile : public testing::Test {
protected:
    std::unique_ptr<Storage> open() { return create_storage("sqlite://" + path); }

    test::TempDir directory;
    const std::string path = directory / "store.db";
};

}  // namespace

// The trigger ends the transaction as a full disk does.
TEST_F(SqliteFile, a_chat_batch_whose_transaction_has_ended_is_stored_once_when_it_comes_again) {
    const auto store = open();
    const Storage::Id server = store->save_server({});
    std::vector<PushedChatLine> lines;
    for (const char* text : {"one", "two", "three"}) {
        lines.push_back(
            {{.client_name = "Ann", .channel = "all", .message = text, .server_id = server}, "G"});
    }
    sql::SqliteConnection connection(path);
    connection.run_once(
        "CREATE TRIGGER full BEFORE INSERT ON chat_messages WHEN NEW.message = "
        "'two' BEGIN SELECT RAISE(ROLLBACK, 'disk is full'); END");
    EXPECT_THAT([&] { store->save_pushed_chat(lines); },
                testing::ThrowsMessage<StorageError>(testing::HasSubstr("disk is full")));

    connection.run_once("DROP TRIGGER full");
    store->save_pushed_chat(lines);
    EXPECT_EQ(store->get_chat_messages(10, {}).size(), 3U);
}

TEST_F(SqliteFile, is_migrated_without_losing_rows) {
    {
        sql::SqliteConnection old(path);
        old.run_once(R"(
CREATE TABLE clients (id INTEGER PRIMARY KEY AUTOINCREMENT, guid TEXT NOT NULL UNIQUE,
    pbid TEXT NOT NULL DEFAULT '', name TEXT NOT NULL DEFAULT '', ip TEXT,
    greeting TEXT NOT NULL DEFAULT '', login TEXT NOT NULL DEFAULT '',
    password TEXT NOT NULL DEFAULT '', group_bits INTEGER NOT NULL DEFAULT 0,
    auto_login INTEGER NOT NULL DEFAULT 1, time_add TEXT NOT NULL DEFAULT (datetime('now')),
    time_edit TEXT NOT NULL DEFAULT (datetime('now')), last_visit TEXT);
CREATE TABLE penalties (id INTEGER PRIMARY KEY AUTOINCREMENT, type TEXT NOT NULL,
    client_id INTEGER NOT NULL REFERENCES clients(id), admin_id INTEGER, duration INTEGER,
    reason TEXT NOT NULL DEFAULT '', keyword TEXT NOT NULL DEFAULT '',
    inactive INTEGER NOT NULL DEFAULT 0, time_add TEXT NOT NULL DEFAULT (datetime('now')),
    time_edit TEXT NOT NULL DEFAULT (datetime('now')), time_expire TEXT);
CREATE TABLE groups (id INTEGER PRIMARY KEY, name TEXT NOT NULL, keyword TEXT NOT NULL UNIQUE,
    level INTEGER NOT NULL DEFAULT 0, time_add TEXT NOT NULL DEFAULT (datetime('now')),
    time_edit TEXT NOT NULL DEFAULT (datetime('now')));
INSERT INTO groups (id, name, keyword, level) VALUES (8, 'Referee', 'mod', 30);
INSERT INTO clients (id, guid, name, ip, time_add) VALUES (7, 'G', 'anna', 'no address', 'once');
INSERT INTO penalties (type, client_id) VALUES ('ban', 7);
)");
    }
    {
        const auto store = open();
        const Client anna = found(store->get_client_by_guid("G"));
        EXPECT_EQ(anna.id, 7);
        EXPECT_EQ(anna.name, "anna");
        EXPECT_EQ(anna.auth, "");
        EXPECT_FALSE(anna.ip);
        EXPECT_EQ(anna.time_add, Time{});
        // A word that is no kind of penalty reads as a warning.
        EXPECT_EQ(store->get_penalties(7, {}).at(0).penalty_type, PenaltyType::Warning);
        EXPECT_EQ(found(store->get_group(8)).name, "Referee");
        EXPECT_EQ(store->get_groups().size(), 8u);
        EXPECT_THAT(store->get_tables(), Contains("bug_jobs"));
    }
    const std::string after_first_start = read_file(path);
    open();
    EXPECT_EQ(read_file(path), after_first_start);
}

// Older versions have written times in several forms, down to the nanosecond.
TEST_F(SqliteFile, reads_every_stored_time_format) {
    const auto store = open();
    const auto server = store->save_server({});
    const auto hub = store->save_hub({});
    const Time time = from_unix_seconds(1'750'000'000);
    const std::vector<std::pair<std::string, Time>> cases{
        {"2025-06-15 15:06:40", time},
        {"2025-06-15T15:06:40+00:00", time},
        {"2025-06-15T15:06:40.123456789+00:00", time + 123'456'789ns},
        {"yesterday", Time{}}};
    sql::SqliteConnection raw(path);
    for (const auto& [text, expected] : cases) {
        raw.execute("UPDATE servers SET last_seen = ? WHERE id = ?", text, server);
        EXPECT_EQ(found(store->get_server(server)).last_seen, expected) << text;
    }
    raw.execute("INSERT INTO hub_host_metrics (hub_id, ts) VALUES (?, ?)", hub, cases[2].first);
    EXPECT_EQ(store->get_host_metrics(hub, time).size(), 1u);
    EXPECT_EQ(store->get_host_metrics(hub, time + 1s).size(), 0u);
}

TEST_F(SqliteFile, is_announced_with_its_absolute_path_when_it_is_created) {
    const std::string dsn = "sqlite://" + std::filesystem::relative(path).string();
    const std::string warning = "WARN storage: No database found, creating a new one path=" + path;
    for (const bool is_new : {true, false}) {
        const log::Capture log;
        create_storage(dsn);
        EXPECT_EQ(log.text().find(warning) != std::string::npos, is_new) << log.text();
    }
}

TEST_F(SqliteFile, reports_a_failure_to_open) {
    for (const std::string& nowhere : {path + "/not/there.db", std::string()}) {
        try {
            create_storage("sqlite://" + nowhere);
            ADD_FAILURE() << "opened";
        } catch (const StorageError& error) {
            EXPECT_THAT(error.what(), StartsWith("Database connection failed: "));
        }
    }
    replace_file(path, "This is no database, but a text that is long enough to be read as one.");
    try {
        open();
        FAIL() << "opened";
    } catch (const StorageError& error) {
        EXPECT_THAT(error.what(), StartsWith("Query failed: Migration error: "));
    }
}

TEST_F(SqliteFile, is_opened_once_another_program_unlocks_it) {
    sql::SqliteConnection other(path);
    other.begin();
    const log::Capture log;
    auto store = std::async(std::launch::async, [&] { return open(); });
    EXPECT_TRUE(test::eventually(
        [&] { return log.text().find("locked the database") != std::string::npos; }));
    other.roll_back();
    EXPECT_EQ(store.get()->get_groups().size(), 8u);
}

TEST_F(SqliteFile, supports_concurrent_writers_and_readers) {
    const auto store = open();
    const auto player = store->save_client(Client("G", "anna"));
    GameServer server;
    server.name = "one";
    const auto server_id = store->save_server(server);

    std::atomic<std::uint32_t> written = 0;
    std::atomic<bool> done = false;
    const auto run = [&](auto work) {
        return std::jthread([&done, work] {
            try {
                while (!done) work();
            } catch (const std::exception& error) {
                ADD_FAILURE() << error.what();
            }
        });
    };
    std::vector<std::jthread> threads;
    for (int i = 0; i < 20; ++i) {
        threads.push_back(run([&] {
            store->save_alias(player, "anna");
            store->change_server(server_id, [](GameServer& server) { ++server.config_version; });
            ++written;
        }));
    }
    for (int i = 0; i < 4; ++i) {
        threads.push_back(run([&] {
            EXPECT_TRUE(store->get_client_by_guid("G"));
            EXPECT_LE(store->get_aliases(player).size(), 1u);
        }));
    }
    // Another program reads the file meanwhile, and may time out.
    threads.push_back(run([&, outside = std::make_shared<sql::SqliteConnection>(path)] {
        try {
            outside->one<std::int64_t>("SELECT COUNT(*) FROM clients");
        } catch (const StorageError&) {
        }
        std::this_thread::sleep_for(1ms);
    }));
    std::this_thread::sleep_for(10s);
    done = true;
    threads.clear();

    EXPECT_EQ(sqlite3_memory_used(), 0) << "memory statistics lock every allocation";
    EXPECT_GT(written, 20u);
    EXPECT_EQ(store->get_aliases(player).at(0).num_used, written);
    EXPECT_EQ(found(store->get_server(server_id)).config_version, written);
}

TEST_F(SqliteFile, survives_a_writer_that_is_killed) {
    const auto player = open()->save_client(Client("G", "anna"));
    std::size_t confirmed = 0;
    for (int round = 0; round < 5; ++round) {
        int ends[2];
        ASSERT_EQ(pipe(ends), 0);
        const pid_t writer = fork();
        if (writer == 0) {
            const auto store = open();
            for (;;) {
                ChatMessage line;
                line.client_id = player;
                line.message = std::string(5000, 'x');
                store->save_chat_message(line);
                if (write(ends[1], "+", 1) != 1) _exit(1);
            }
        }
        close(ends[1]);
        char mark = 0;
        for (int i = 0; i < 10 + round; ++i) confirmed += read(ends[0], &mark, 1) == 1;
        std::this_thread::sleep_for(round * 700us);
        kill(writer, SIGKILL);
        waitpid(writer, nullptr, 0);
        while (read(ends[0], &mark, 1) == 1) ++confirmed;
        close(ends[0]);

        EXPECT_GE(open()->get_chat_messages(100'000, {}).size(), confirmed);
        EXPECT_EQ(sql::SqliteConnection(path).one<std::string>("PRAGMA integrity_check"), "ok");
    }
    EXPECT_GE(confirmed, 50u);
}

}  // namespace qv
