#include <gmock/gmock.h>

#include <csignal>
#include <functional>
#include <ranges>

#include "base/log.h"
#include "base/text.h"
#include "model/alias.h"
#include "model/fleet.h"
#include "model/group.h"
#include "model/player_groups.h"
#include "model/pushed.h"
#include "storage/create_storage.h"
#include "storage/dsn.h"
#include "storage/mysql/connection.h"
#include "support/eventually.h"
#include "support/mariadb.h"

namespace qv {

using testing::AllOf;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing::StartsWith;

TEST(MysqlStore, reconnects_after_a_server_restart) {
    test::MariaDb& server = test::MariaDb::shared();
    const auto store = create_storage(server.new_database());
    const auto id = store->save_client(Client("G", "anna"));
    server.restart();
    store->save_alias(id, "anna");
    server.restart();
    EXPECT_EQ(store->get_aliases(id).at(0).num_used, 1u);
}

TEST(MysqlStore, knows_whether_an_error_has_ended_the_transaction) {
    sql::MysqlConnection connection(parse_dsn(test::MariaDb::shared().new_database()));
    connection.begin();
    EXPECT_THROW(connection.run_once("DELETE FROM missing"), StorageError);
    EXPECT_TRUE(connection.in_transaction());
    EXPECT_THROW(connection.run_once("BEGIN NOT ATOMIC ROLLBACK; DELETE FROM missing; END"),
                 StorageError);
    EXPECT_FALSE(connection.in_transaction());
}

TEST(MysqlStore, retries_a_transaction_after_a_lost_connection) {
    test::MariaDb& server = test::MariaDb::shared();
    const auto store = create_storage(server.new_database());
    const auto id = store->save_server({});
    int runs = 0;
    store->change_server(id, [&](GameServer& changed) {
        if (++runs == 1) server.restart();
        ++changed.config_version;
    });
    EXPECT_EQ(runs, 2);
    EXPECT_EQ(found(store->get_server(id)).config_version, 1);
}

TEST(MysqlStore, waits_at_most_twice_for_a_frozen_server) {
    test::MariaDb& server = test::MariaDb::shared();
    const auto store = create_storage(server.new_database());
    const auto id = store->save_server({});
    const auto freeze = [&](GameServer&) {
        store->get_groups();  // opens a second connection, which stays idle
        server.signal(SIGSTOP);
    };
    const auto error_of = [](const std::function<void()>& call) -> std::string {
        try {
            call();
            return "";
        } catch (const StorageError& error) {
            return error.what();
        }
    };
    const auto read = [&] { store->get_server(id); };
    // A retry would report a failed connection attempt instead.
    EXPECT_THAT(error_of([&] { store->change_server(id, freeze); }), StartsWith("Query failed: "));
    EXPECT_THAT(error_of(read), StartsWith("Database connection failed: Lost connection"));
    for (int call = 0; call < 20; ++call) {
        EXPECT_EQ(error_of(read), "Database connection failed: the server does not answer");
    }
    server.signal(SIGCONT);
    EXPECT_TRUE(test::eventually([&] { return error_of(read).empty(); }));
}

TEST(MysqlStore, replaces_a_connection_after_a_tls_timeout_without_retrying) {
    test::MariaDb& server = test::MariaDb::shared();
    const std::string dsn = server.new_database();
    server.restart_encrypted();
    {
        sql::MysqlConnection connection(parse_dsn(dsn), std::chrono::seconds(2));
        connection.begin();
        server.signal(SIGSTOP);
        try {
            connection.run_once("DO 1");
            ADD_FAILURE() << "answered";
        } catch (const sql::Interrupted&) {
            ADD_FAILURE() << "would be retried";
        } catch (const StorageError&) {
        }
        EXPECT_FALSE(connection.usable());
        server.signal(SIGCONT);
    }
    server.restart();
}

TEST(MysqlStore, a_write_that_waits_too_long_for_a_lock_fails_for_good) {
    const std::string dsn = test::MariaDb::shared().new_database();
    const auto store = create_storage(dsn);
    const auto id = store->save_client(Client("G", "anna"));
    sql::MysqlConnection other(parse_dsn(dsn));
    const auto running_updates = [&] {
        return other.one<int>(
            "SELECT COUNT(*) FROM information_schema.processlist WHERE info LIKE 'UPDATE%'");
    };
    for (const auto& [lock, unlock] : {std::pair("START TRANSACTION", "COMMIT"),
                                       std::pair("LOCK TABLES clients WRITE", "UNLOCK TABLES")}) {
        other.run_once(lock);
        other.run_once("UPDATE clients SET greeting = 'kept'");
        EXPECT_THROW(store->set_client_greeting(id, "late"), StorageError);
        EXPECT_NO_THROW(store->save_server({})) << "the server answers";
        other.run_once(unlock);
        EXPECT_TRUE(test::eventually([&] { return running_updates() == 0; }));
        EXPECT_EQ(found(store->get_client(id)).greeting, "kept") << lock;
    }
    other.run_once("FLUSH TABLES WITH READ LOCK");  // as backup tools do
    const PushedChatLine line{{.client_id = id,
                               .client_name = "anna",
                               .channel = "all",
                               .message = "hello",
                               .server_id = {}}};
    EXPECT_THROW(store->save_pushed_chat({line}), StorageError) << "the caller must keep the line";
    other.run_once("UNLOCK TABLES");
}

TEST(MysqlStore, commits_when_autocommit_is_off_by_default) {
    const std::string dsn = test::MariaDb::shared().new_database();
    sql::MysqlConnection administrator(parse_dsn(dsn));
    administrator.run_once("SET GLOBAL autocommit = 0");
    create_storage(dsn)->save_client(Client("G", "anna"));
    administrator.run_once("SET GLOBAL autocommit = 1");
    EXPECT_TRUE(create_storage(dsn)->get_client_by_guid("G"));
}

TEST(MysqlStore, uses_tls_when_the_server_requires_it) {
    test::MariaDb& server = test::MariaDb::shared();
    const std::string dsn = server.new_database();
    server.restart_encrypted();
    EXPECT_EQ(create_storage(dsn)->get_groups().size(), 8u);
    server.restart();
    EXPECT_EQ(create_storage(dsn)->get_groups().size(), 8u);
}

// The first version of each table: its name and columns, with the primary key first.
constexpr std::string_view first_tables = R"(
groups id name keyword level time_add time_edit;
clients id guid pbid name ip greeting login password group_bits auto_login time_add time_edit
    last_visit;
aliases id client_id alias num_used time_add time_edit;
penalties id type client_id admin_id duration reason keyword inactive time_add time_edit
    time_expire;
xlr_playerstats id client_id kills deaths teamkills teamdeaths suicides ratio skill assists
    assistskill curstreak winstreak losestreak rounds smallestratio biggestratio smalleststreak
    biggeststreak;
xlr_weaponstats id client_id name kills deaths teamkills teamdeaths suicides headshots;
xlr_weaponusage id name kills deaths teamkills teamdeaths suicides headshots;
xlr_bodyparts id client_id name kills deaths teamkills teamdeaths suicides;
xlr_opponents id client_id target_id kills deaths retals;
xlr_mapstats id name kills suicides teamkills rounds;
xlr_history id client_id kills deaths skill time_add;
admin_users id username password_hash role created_at updated_at;
audit_log id admin_user_id action detail ip_address created_at;
chat_messages id client_id client_name channel message time_add;
vote_history id client_id client_name vote_type vote_data time_add;
admin_notes id admin_user_id content updated_at;
sync_queue id entity_type entity_id action payload server_id retry_count created_at synced_at;
map_configs id map_name gametype capturelimit timelimit fraglimit g_gear g_gravity g_friendlyfire
    g_followstrict g_waverespawns g_bombdefusetime g_bombexplodetime g_swaproles g_maxrounds
    g_matchmode g_respawndelay startmessage skiprandom bot custom_commands created_at updated_at;
map_repo_entries filename size mtime source_url last_seen_at;
server_maps server_id map_name pk3_filename first_seen_at last_seen_at pending_restart;
server_map_scans server_id last_scan_at last_scan_ok last_scan_error map_count;
hubs id name address status last_seen cert_fingerprint hub_version build_hash created_at updated_at;
hub_host_info hub_id hostname os kernel cpu_model cpu_cores total_ram_bytes disk_total_bytes
    public_ip external_ip urt_installs_json updated_at;
hub_host_metrics id hub_id ts cpu_pct mem_pct disk_pct load1 load5 load15 uptime_s;
pushed_rights server_id client_id group_bits;
last_pushed_chat server_id time_ns;
bug_reports id title description steps severity reporter_email status ip_address admin_notes
    created_at updated_at;
bug_jobs id bug_report_id model status branch_name git_commit log error created_by started_at
    finished_at created_at updated_at)";

TEST(MysqlStore, migrates_an_older_database) {
    const std::string dsn = test::MariaDb::shared().new_database();
    sql::MysqlConnection old(parse_dsn(dsn));
    old.run_once(
        "CREATE TABLE servers (id BIGINT AUTO_INCREMENT PRIMARY KEY, name VARCHAR(255) NOT NULL, "
        "address VARCHAR(255) NOT NULL, port INT NOT NULL, status VARCHAR(32) NOT NULL, "
        "current_map TEXT, player_count INT NOT NULL DEFAULT 0, max_clients INT NOT NULL DEFAULT "
        "0, "
        "last_seen DATETIME, config_json TEXT, config_version BIGINT NOT NULL DEFAULT 0, "
        "cert_fingerprint TEXT, created_at DATETIME NOT NULL DEFAULT CURRENT_TIMESTAMP, "
        "updated_at DATETIME NOT NULL DEFAULT CURRENT_TIMESTAMP)");
    // From before its rows had a source, on a server whose long texts have no default.
    old.run_once(
        "CREATE TABLE map_config_defaults (map_name VARCHAR(128) PRIMARY KEY, gametype VARCHAR(16) "
        "NOT NULL DEFAULT '', supported_gametypes VARCHAR(64) NOT NULL DEFAULT '', "
        "default_gametype "
        "VARCHAR(16), capturelimit INT, timelimit INT, fraglimit INT, g_gear VARCHAR(64), "
        "g_gravity INT, g_friendlyfire INT, g_teamdamage INT, g_suddendeath INT, "
        "g_followstrict INT, g_waverespawns INT, g_bombdefusetime INT, g_bombexplodetime INT, "
        "g_swaproles INT, g_maxrounds INT, g_matchmode INT, g_respawndelay INT, startmessage "
        "VARCHAR(255) NOT NULL DEFAULT '', skiprandom INT, bot INT, custom_commands TEXT NOT NULL, "
        "created_at DATETIME, updated_at DATETIME)");
    for (const std::string_view table : split(first_tables, ';')) {
        const auto names = words(table);
        std::string columns;
        for (const std::string_view name : names | std::views::drop(1)) {
            columns +=
                fmt::format("{} {}, ", name, name.ends_with("id") ? "BIGINT" : "VARCHAR(64)");
        }
        old.run_once(
            fmt::format("CREATE TABLE `{}` ({}PRIMARY KEY ({}))", names[0], columns, names[1]));
    }
    old.run_once(
        "INSERT INTO servers (name, address, port, status) VALUES ('old', 'h', 1, 'online')");
    const auto tables = old.all<std::string>("SHOW TABLES");
    for (int start = 0; start < 2; ++start) {
        const GameServer server = create_storage(dsn)->get_servers().at(0);
        EXPECT_EQ(server.name, "old");
        EXPECT_EQ(server.update_interval, 3600u);
        EXPECT_TRUE(server.update_enabled);
    }
    EXPECT_EQ(old.all<std::string>("SHOW TABLES"), tables) << "add a new table to `first_tables`";
    const std::string new_dsn = test::MariaDb::shared().new_database();
    create_storage(new_dsn);
    const auto columns = [](sql::Connection& connection) {
        const auto names = connection.all<std::string>(
            "SELECT CONCAT(table_name, '.', column_name) AS name FROM information_schema.columns "
            "WHERE table_schema = DATABASE() ORDER BY name");
        return join(names, "\n");
    };
    sql::MysqlConnection fresh(parse_dsn(new_dsn));
    EXPECT_EQ(columns(old), columns(fresh)) << "add a new column to `additions`";
}

TEST(MysqlStore, widens_the_texts_of_an_existing_database_once) {
    const std::string dsn = test::MariaDb::shared().new_database();
    const auto id = create_storage(dsn)->save_client(Client("G", "änna"));
    sql::MysqlConnection old(parse_dsn(dsn));
    old.run_once(
        "ALTER TABLE clients MODIFY name VARCHAR(255) NOT NULL DEFAULT '', "
        "MODIFY greeting VARCHAR(1024) NOT NULL DEFAULT ''");

    const auto store = create_storage(dsn);
    EXPECT_EQ(found(store->get_client(id)).name, "änna");
    const std::string text(2000, 'x');
    store->set_client_greeting(store->save_client(Client("H", text)), text);
    const Client saved = found(store->get_client_by_guid("H"));
    EXPECT_EQ(saved.name + saved.greeting, text + text);

    const log::Capture log;
    create_storage(dsn);
    EXPECT_THAT(log.text(), Not(HasSubstr("Widening")));
}

TEST(MysqlStore, the_check_refuses_what_cannot_be_opened_and_creates_nothing) {
    test::MariaDb& server = test::MariaDb::shared();
    const std::string dsn = server.new_database();
    const std::string name = parse_dsn(dsn).database;
    sql::MysqlConnection administrator(parse_dsn(dsn));
    const auto address = [&](std::string_view account, std::string_view database) {
        return fmt::format("mysql://{}@127.0.0.1:{}/{}", account, server.port(), database);
    };
    const std::string other = server.new_database();
    sql::MysqlConnection(parse_dsn(other)).run_once("CREATE TABLE clients (id INT PRIMARY KEY)");

    std::vector<std::pair<std::string, std::string>> cases = {
        {dsn + "_absent", "Unknown database"},
        {dsn.substr(0, dsn.size() - name.size()), "No database selected"},
        {address("quorvane:wrong", name), "Access denied"},
        {other, "clients"}};
    const std::vector<std::string> rights = {"SELECT", "INSERT", "UPDATE", "CREATE", "ALTER"};
    for (const std::string& missing : rights) {
        std::vector<std::string> granted = rights;
        std::erase(granted, missing);
        server.run_as_root(fmt::format("GRANT {} ON {}.* TO no_{}@'%' IDENTIFIED BY 'p'",
                                       join(granted, ","), name, missing));
        cases.emplace_back(address("no_" + missing + ":p", name), "denied");
    }

    EXPECT_NO_THROW(check_storage(dsn));
    for (const auto& [wrong, reason] : cases) {
        EXPECT_THAT([text = wrong] { check_storage(text); },
                    testing::ThrowsMessage<Error>(HasSubstr(reason)))
            << wrong;
    }
    EXPECT_THAT(administrator.all<std::string>("SHOW TABLES"), IsEmpty());
    create_storage(dsn);
    EXPECT_NO_THROW(check_storage(dsn));
}

TEST(MysqlStore, keeps_the_password_out_of_its_errors) {
    const auto port = test::MariaDb::shared().port();
    for (const auto& dsn : {fmt::format("mysql://quorvane:secret@127.0.0.1:{}/db", port),
                            fmt::format("mysql://quorvane:secret@127.0.0.1:{}/db", 1)}) {
        try {
            create_storage(dsn);
            ADD_FAILURE() << "opened";
        } catch (const StorageError& error) {
            EXPECT_THAT(error.what(), AllOf(StartsWith("Database connection failed: "),
                                            Not(HasSubstr("secret"))));
        }
    }
}

TEST(MysqlStore, has_no_player_groups) {
    const auto store = create_storage(test::MariaDb::shared().new_database());
    EXPECT_THAT(store->list_player_groups(), IsEmpty());
    EXPECT_FALSE(store->get_player_group(1));
    store->record_server_client(1, "G", "anna", {}, {});
    try {
        store->create_player_group("admins", "");
        FAIL() << "created";
    } catch (const StorageError& error) {
        EXPECT_STREQ(error.what(), "Query failed: Player groups not yet implemented for MySQL");
    }
}

}  // namespace qv
