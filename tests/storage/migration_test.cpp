#include "storage/migration.h"

#include <gmock/gmock.h>

#include "base/log.h"
#include "base/text.h"
#include "storage/create_storage.h"
#include "storage/mysql/connection.h"
#include "storage/sqlite/connection.h"
#include "support/mariadb.h"

namespace qv {
namespace {

using testing::HasSubstr;
using testing::StartsWith;

class Migration : public testing::Test {
protected:
    // The names of the table's columns, for a SELECT.
    std::vector<std::string> columns(const std::string& table) {
        return sqlite.all<std::string>("SELECT '`' || name || '`' FROM pragma_table_info(?)",
                                       table);
    }

    // Adds a row that has a value other than the default in every column; all ids are 57.
    void add_full_row(const std::string& table) {
        const auto values = mysql.all<std::tuple<std::string, std::string>>(
            "SELECT column_name, CASE data_type WHEN 'datetime' THEN '''2024-05-01 12:00:00''' "
            "WHEN 'double' THEN '0.5' WHEN 'varchar' THEN '''é''' ELSE '57' END "
            "FROM information_schema.columns WHERE table_schema = DATABASE() AND table_name = ?",
            table);
        std::vector<std::string> names, literals;
        for (const auto& [name, literal] : values) {
            names.push_back("`" + name + "`");
            literals.push_back(literal);
        }
        sqlite.run_once(fmt::format("INSERT INTO `{}` ({}) VALUES ({})", table, join(names, ","),
                                    join(literals, ",")));
    }

    std::vector<std::string> dump(sql::Connection& database, const std::string& table) {
        const std::vector<std::string> names = columns(table);
        std::vector<std::string> rows;
        database.for_each_row(
            fmt::format("SELECT {} FROM `{}` ORDER BY 1", join(names, ","), table),
            [&](sql::Statement& row) {
                std::string& text = rows.emplace_back();
                for (int i = 0; i < std::ssize(names); ++i) {
                    const auto number = row.real(i);
                    text += number ? fmt::to_string(*number)
                                   : std::string(row.text(i).value_or("NULL"));
                    text += '|';
                }
            });
        return rows;
    }

    std::string failure(const std::stop_token& stop = {}) {
        try {
            copy_to_mysql(*source, dsn, stop);
            return "none";
        } catch (const Error& error) {
            return error.what();
        }
    }

    test::TempDir directory;
    std::unique_ptr<Storage> source = create_storage("sqlite://" + (directory / "qv.db").string());
    sql::SqliteConnection sqlite{directory / "qv.db"};
    std::string dsn = test::MariaDb::shared().emptied_database();
    sql::MysqlConnection mysql{parse_dsn(dsn)};
};

TEST_F(Migration, copies_every_column_of_every_mysql_table) {
    const std::vector<std::string> tables = create_storage(dsn)->get_tables();
    sqlite.run_once(
        "PRAGMA foreign_keys = OFF; UPDATE groups SET name = 'x' WHERE id = 0; "
        "UPDATE map_config_defaults SET g_gravity = 1, created_at = '2020-01-01 00:00:00'");
    for (const std::string& table : tables) add_full_row(table);
    sqlite.run_once("INSERT INTO xlr_history (client_id, time_add) VALUES (57, NULL)");
    source->create_player_group("clan", "");

    const log::Capture log;
    ASSERT_EQ(failure(), "none");
    for (const std::string& table : tables)
        EXPECT_EQ(dump(mysql, table), dump(sqlite, table)) << table;
    EXPECT_THAT(log.text(), HasSubstr("table=player_groups count=1"));
    EXPECT_THAT(log.text(), testing::Not(HasSubstr("table=server_clients")));
}

TEST_F(Migration, converts_times_and_unreadable_intervals) {
    sqlite.run_once(
        "INSERT INTO servers (name, address, last_seen, update_interval) "
        "VALUES ('a', '', '2024-05-01T12:00:00.123456789+02:00', 'often')");
    ASSERT_EQ(failure(), "none");
    EXPECT_EQ(mysql.one<std::string>("SELECT last_seen || ' ' || update_interval FROM servers"),
              "2024-05-01 10:00:00 3600");
}

TEST_F(Migration, copies_long_texts) {
    const std::pair<std::string, std::string> cases[] = {
        {"clients", "name"},
        {"clients", "greeting"},
        {"aliases", "alias"},
        {"chat_messages", "client_name"},
        {"vote_history", "client_name"},
        {"vote_history", "vote_type"},
        {"servers", "name"},
        {"hubs", "name"},
        {"map_configs", "startmessage"},
        {"map_config_defaults", "startmessage"},
    };
    const std::string text(70'000, 'x');
    sqlite.run_once("PRAGMA foreign_keys = OFF");
    for (const std::string& table : create_storage(dsn)->get_tables()) add_full_row(table);
    for (const auto& [table, column] : cases) {
        sqlite.run_once(fmt::format("UPDATE {} SET {} = '{}'", table, column, text));
    }

    ASSERT_EQ(failure(), "none");
    for (const auto& [table, column] : cases) {
        EXPECT_TRUE(dump(mysql, table) == dump(sqlite, table)) << table;
    }
    EXPECT_TRUE(found(create_storage(dsn)->get_client(57)).greeting == text);
}

TEST_F(Migration, names_the_row_of_a_key_that_is_too_long_or_collides) {
    source->save_client(Client("G", "anna"));
    source->save_client(Client("H", "bo"));
    const std::pair<std::string, std::string> cases[] = {{std::string(256, 'H'), "Data too long"},
                                                         {"G ", "Duplicate entry"}};
    for (const auto& [guid, reason] : cases) {
        sqlite.run_once(fmt::format("UPDATE clients SET guid = '{}' WHERE id = 2", guid));
        EXPECT_THAT(failure(), StartsWith("Migration failed: Write client id=2: " + reason));
    }
    sqlite.run_once(
        "DELETE FROM clients; INSERT INTO map_config_defaults (map_name) VALUES ('ut4_casa ')");
    EXPECT_THAT(failure(),
                HasSubstr("map_config_defaults: Duplicate entry (map_name='ut4_casa ')"));
}

TEST_F(Migration, can_be_repeated_after_a_failure) {
    source->save_client(Client("G", "anna"));
    sqlite.run_once(
        "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 1234) "
        "INSERT INTO chat_messages (client_id, message) SELECT 1, i FROM n; "
        "UPDATE chat_messages SET time_add = 'never' WHERE id = 1100");
    EXPECT_THAT(failure(),
                testing::MatchesRegex(R"(Migration failed: Write chat_messages: .* \(id=1100\))"));
    EXPECT_EQ(mysql.one<int>("SELECT COUNT(*) FROM clients"), 0);

    sqlite.run_once(
        "DELETE FROM chat_messages WHERE id = 1100; ALTER TABLE bug_jobs RENAME TO lost");
    EXPECT_THAT(failure(), StartsWith("Migration failed: Read bug_jobs: "));
    sqlite.run_once("ALTER TABLE lost RENAME TO bug_jobs");
    std::stop_source stop;
    stop.request_stop();
    EXPECT_THAT(failure(stop.get_token()), HasSubstr("stopping"));

    ASSERT_EQ(failure(), "none");
    EXPECT_EQ(dump(mysql, "chat_messages"), dump(sqlite, "chat_messages"));
    EXPECT_THAT(failure(), StartsWith("Migration failed: Write client id=1: Duplicate entry"));
}

TEST_F(Migration, does_not_wait_forever_for_a_locked_table) {
    create_storage(dsn);
    mysql.run_once("ALTER TABLE clients DROP KEY idx_clients_rights");
    mysql.begin();
    mysql.one<int>("SELECT COUNT(*) FROM clients");  // keeps others from adding the key
    EXPECT_THAT(failure(), StartsWith("Cannot initialize MySQL database: Query failed: MySQL "
                                      "migration error: Lock wait timeout exceeded"));
}

}  // namespace
}  // namespace qv
