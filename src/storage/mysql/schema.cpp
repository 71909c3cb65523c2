#include "storage/mysql/schema.h"

#include <array>
#include <string>
#include <utility>

#include "base/log.h"
#include "base/text.h"
#include "storage/seeds.h"

namespace qv::sql {

namespace {

// The original tables, then the later additions. Every statement runs at every start, which
// upgrades a database of any version. Never edit a released table: add its new columns to
// `additions`. Strings compare bytewise, as in SQLite, except that MySQL ignores trailing blanks.
constexpr std::string_view tables = R"(
CREATE TABLE IF NOT EXISTS `groups` (
    id BIGINT PRIMARY KEY,
    name VARCHAR(255) NOT NULL,
    keyword VARCHAR(64) NOT NULL UNIQUE,
    level INT NOT NULL DEFAULT 0,
    time_add DATETIME NOT NULL DEFAULT CURRENT_TIMESTAMP,
    time_edit DATETIME NOT NULL DEFAULT CURRENT_TIMESTAMP
);
CREATE TABLE IF NOT EXISTS clients (
    id BIGINT AUTO_INCREMENT PRIMARY KEY,
    guid VARCHAR(255) NOT NULL UNIQUE,
    pbid VARCHAR(255) NOT NULL DEFAULT '',
    name VARCHAR(255) NOT NULL DEFAULT '',
    ip VARCHAR(64),
    greeting VARCHAR(1024) NOT NULL DEFAULT '',
    login VARCHAR(255) NOT NULL DEFAULT '',
    password VARCHAR(255) NOT NULL DEFAULT '',
    group_bits BIGINT NOT NULL DEFAULT 0,
    auto_login TINYINT NOT NULL DEFAULT 1,
    time_add DATETIME NOT NULL DEFAULT CURRENT_TIMESTAMP,
    time_edit DATETIME NOT NULL DEFAULT CURRENT_TIMESTAMP,
    last_visit DATETIME,
    KEY idx_clients_name (name)
);
CREATE TABLE IF NOT EXISTS aliases (
    id BIGINT AUTO_INCREMENT PRIMARY KEY,
    client_id BIGINT NOT NULL,
    alias VARCHAR(255) NOT NULL,
    num_used INT NOT NULL DEFAULT 1,
    time_add DATETIME NOT NULL DEFAULT CURRENT_TIMESTAMP,
    time_edit DATETIME NOT NULL DEFAULT CURRENT_TIMESTAMP,
    KEY idx_aliases_client (client_id),
    FOREIGN KEY (client_id) REFERENCES clients(id)
);
CREATE TABLE IF NOT EXISTS penalties (
    id BIGINT AUTO_INCREMENT PRIMARY KEY,
    type VARCHAR(16) NOT NULL,
    client_id BIGINT NOT NULL,
    admin_id BIGINT,
    duration BIGINT,
    reason TEXT NOT NULL,
    keyword VARCHAR(255) NOT NULL DEFAULT '',
    inactive TINYINT NOT NULL DEFAULT 0,
    time_add DATETIME NOT NULL DEFAULT CURRENT_TIMESTAMP,
    time_edit DATETIME NOT NULL DEFAULT CURRENT_TIMESTAMP,
    time_expire DATETIME,
    KEY idx_penalties_client (client_id),
    KEY idx_penalties_type (type),
    FOREIGN KEY (client_id) REFERENCES clients(id)
);
CREATE TABLE IF NOT EXISTS xlr_playerstats (
    id BIGINT AUTO_INCREMENT PRIMARY KEY,
    client_id BIGINT NOT NULL UNIQUE,
    kills BIGINT NOT NULL DEFAULT 0,
    deaths BIGINT NOT NULL DEFAULT 0,
    teamkills BIGINT NOT NULL DEFAULT 0,
    teamdeaths BIGINT NOT NULL DEFAULT 0,
    suicides BIGINT NOT NULL DEFAULT 0,
    ratio DOUBLE NOT NULL DEFAULT 0,
    skill DOUBLE NOT NULL DEFAULT 1000,
    assists BIGINT NOT NULL DEFAULT 0,
    assistskill DOUBLE NOT NULL DEFAULT 0,
    curstreak BIGINT NOT NULL DEFAULT 0,
    winstreak BIGINT NOT NULL DEFAULT 0,
    losestreak BIGINT NOT NULL DEFAULT 0,
    rounds BIGINT NOT NULL DEFAULT 0,
    smallestratio DOUBLE NOT NULL DEFAULT 0,
    biggestratio DOUBLE NOT NULL DEFAULT 0,
    smalleststreak BIGINT NOT NULL DEFAULT 0,
    biggeststreak BIGINT NOT NULL DEFAULT 0,
    KEY idx_xlr_playerstats_skill (skill),
    FOREIGN KEY (client_id) REFERENCES clients(id)
);
CREATE TABLE IF NOT EXISTS xlr_weaponstats (
    id BIGINT AUTO_INCREMENT PRIMARY KEY,
    client_id BIGINT NOT NULL,
    name VARCHAR(64) NOT NULL,
    kills BIGINT NOT NULL DEFAULT 0,
    deaths BIGINT NOT NULL DEFAULT 0,
    teamkills BIGINT NOT NULL DEFAULT 0,
    teamdeaths BIGINT NOT NULL DEFAULT 0,
    suicides BIGINT NOT NULL DEFAULT 0,
    headshots BIGINT NOT NULL DEFAULT 0,
    UNIQUE (client_id, name),
    FOREIGN KEY (client_id) REFERENCES clients(id)
);
CREATE TABLE IF NOT EXISTS xlr_weaponusage (
    id BIGINT AUTO_INCREMENT PRIMARY KEY,
    name VARCHAR(64) NOT NULL UNIQUE,
    kills BIGINT NOT NULL DEFAULT 0,
    deaths BIGINT NOT NULL DEFAULT 0,
    teamkills BIGINT NOT NULL DEFAULT 0,
    teamdeaths BIGINT NOT NULL DEFAULT 0,
    suicides BIGINT NOT NULL DEFAULT 0,
    headshots BIGINT NOT NULL DEFAULT 0
);
CREATE TABLE IF NOT EXISTS xlr_bodyparts (
    id BIGINT AUTO_INCREMENT PRIMARY KEY,
    client_id BIGINT NOT NULL,
    name VARCHAR(64) NOT NULL,
    kills BIGINT NOT NULL DEFAULT 0,
    deaths BIGINT NOT NULL DEFAULT 0,
    teamkills BIGINT NOT NULL DEFAULT 0,
    teamdeaths BIGINT NOT NULL DEFAULT 0,
    suicides BIGINT NOT NULL DEFAULT 0,
    UNIQUE (client_id, name),
    FOREIGN KEY (client_id) REFERENCES clients(id)
);
CREATE TABLE IF NOT EXISTS xlr_opponents (
    id BIGINT AUTO_INCREMENT PRIMARY KEY,
    client_id BIGINT NOT NULL,
    target_id BIGINT NOT NULL,
    kills BIGINT NOT NULL DEFAULT 0,
    deaths BIGINT NOT NULL DEFAULT 0,
    retals BIGINT NOT NULL DEFAULT 0,
    UNIQUE (client_id, target_id),
    FOREIGN KEY (client_id) REFERENCES clients(id),
    FOREIGN KEY (target_id) REFERENCES clients(id)
);
CREATE TABLE IF NOT EXISTS xlr_mapstats (
    id BIGINT AUTO_INCREMENT PRIMARY KEY,
    name VARCHAR(64) NOT NULL UNIQUE,
    kills BIGINT NOT NULL DEFAULT 0,
    suicides BIGINT NOT NULL DEFAULT 0,
    teamkills BIGINT NOT NULL DEFAULT 0,
    rounds BIGINT NOT NULL DEFAULT 0
);
CREATE TABLE IF NOT EXISTS xlr_history (
    id BIGINT AUTO_INCREMENT PRIMARY KEY,
    client_id BIGINT NOT NULL,
    kills BIGINT NOT NULL DEFAULT 0,
    deaths BIGINT NOT NULL DEFAULT 0,
    skill DOUBLE NOT NULL DEFAULT 0,
    time_add DATETIME DEFAULT CURRENT_TIMESTAMP,
    KEY idx_xlr_history_client_id (client_id),
    FOREIGN KEY (client_id) REFERENCES clients(id)
);
CREATE TABLE IF NOT EXISTS admin_users (
    id BIGINT AUTO_INCREMENT PRIMARY KEY,
    username VARCHAR(255) NOT NULL UNIQUE,
    password_hash VARCHAR(255) NOT NULL,
    role VARCHAR(32) NOT NULL DEFAULT 'admin',
    created_at DATETIME NOT NULL DEFAULT CURRENT_TIMESTAMP,
    updated_at DATETIME NOT NULL DEFAULT CURRENT_TIMESTAMP
);
CREATE TABLE IF NOT EXISTS audit_log (
    id BIGINT AUTO_INCREMENT PRIMARY KEY,
    admin_user_id BIGINT,
    action VARCHAR(255) NOT NULL,
    detail MEDIUMTEXT NOT NULL,
    ip_address VARCHAR(64),
    created_at DATETIME NOT NULL DEFAULT CURRENT_TIMESTAMP,
    KEY idx_audit_log_admin (admin_user_id),
    KEY idx_audit_log_action (action),
    FOREIGN KEY (admin_user_id) REFERENCES admin_users(id)
);
CREATE TABLE IF NOT EXISTS chat_messages (
    id BIGINT AUTO_INCREMENT PRIMARY KEY,
    client_id BIGINT NOT NULL,
    client_name VARCHAR(255) NOT NULL DEFAULT '',
    channel VARCHAR(32) NOT NULL DEFAULT 'SAY',
    message TEXT NOT NULL,
    time_add DATETIME NOT NULL DEFAULT CURRENT_TIMESTAMP,
    KEY idx_chat_messages_time (time_add),
    KEY idx_chat_messages_client (client_id),
    FOREIGN KEY (client_id) REFERENCES clients(id)
);
CREATE TABLE IF NOT EXISTS vote_history (
    id BIGINT AUTO_INCREMENT PRIMARY KEY,
    client_id BIGINT NOT NULL,
    client_name VARCHAR(255) NOT NULL DEFAULT '',
    vote_type VARCHAR(255) NOT NULL DEFAULT '',
    vote_data TEXT NOT NULL,
    time_add DATETIME NOT NULL DEFAULT CURRENT_TIMESTAMP,
    KEY idx_vote_history_time (time_add),
    FOREIGN KEY (client_id) REFERENCES clients(id)
);
CREATE TABLE IF NOT EXISTS admin_notes (
    id BIGINT AUTO_INCREMENT PRIMARY KEY,
    admin_user_id BIGINT NOT NULL UNIQUE,
    content MEDIUMTEXT NOT NULL,
    updated_at DATETIME NOT NULL DEFAULT CURRENT_TIMESTAMP,
    FOREIGN KEY (admin_user_id) REFERENCES admin_users(id)
);
CREATE TABLE IF NOT EXISTS servers (
    id BIGINT AUTO_INCREMENT PRIMARY KEY,
    name VARCHAR(255) NOT NULL,
    address VARCHAR(255) NOT NULL,
    port INT NOT NULL DEFAULT 27960,
    status VARCHAR(32) NOT NULL DEFAULT 'offline',
    current_map VARCHAR(255),
    player_count INT NOT NULL DEFAULT 0,
    max_clients INT NOT NULL DEFAULT 0,
    last_seen DATETIME,
    config_json LONGTEXT,
    config_version BIGINT NOT NULL DEFAULT 0,
    cert_fingerprint VARCHAR(255),
    created_at DATETIME NOT NULL DEFAULT CURRENT_TIMESTAMP,
    updated_at DATETIME NOT NULL DEFAULT CURRENT_TIMESTAMP,
    KEY idx_servers_status (status)
);
CREATE TABLE IF NOT EXISTS sync_queue (
    id BIGINT AUTO_INCREMENT PRIMARY KEY,
    entity_type VARCHAR(32) NOT NULL,
    entity_id BIGINT,
    action VARCHAR(32) NOT NULL,
    payload LONGTEXT NOT NULL,
    server_id BIGINT,
    retry_count INT NOT NULL DEFAULT 0,
    created_at DATETIME NOT NULL DEFAULT CURRENT_TIMESTAMP,
    synced_at DATETIME,
    KEY idx_sync_queue_unsynced (synced_at, created_at)
);
CREATE TABLE IF NOT EXISTS map_configs (
    id BIGINT AUTO_INCREMENT PRIMARY KEY,
    map_name VARCHAR(128) NOT NULL UNIQUE,
    gametype VARCHAR(16) NOT NULL DEFAULT '',
    capturelimit INT, timelimit INT, fraglimit INT,
    g_gear VARCHAR(64) NOT NULL DEFAULT '',
    g_gravity INT, g_friendlyfire INT, g_followstrict INT, g_waverespawns INT,
    g_bombdefusetime INT, g_bombexplodetime INT, g_swaproles INT, g_maxrounds INT,
    g_matchmode INT, g_respawndelay INT,
    startmessage VARCHAR(255) NOT NULL DEFAULT '',
    skiprandom INT NOT NULL DEFAULT 0,
    bot INT NOT NULL DEFAULT 0,
    custom_commands TEXT NOT NULL,
    created_at DATETIME NOT NULL DEFAULT CURRENT_TIMESTAMP,
    updated_at DATETIME NOT NULL DEFAULT CURRENT_TIMESTAMP
);
CREATE TABLE IF NOT EXISTS map_repo_entries (
    filename VARCHAR(255) PRIMARY KEY,
    size BIGINT,
    mtime VARCHAR(64),
    source_url TEXT NOT NULL,
    last_seen_at DATETIME NOT NULL,
    KEY idx_map_repo_entries_last_seen (last_seen_at)
);
CREATE TABLE IF NOT EXISTS server_maps (
    server_id BIGINT NOT NULL,
    map_name VARCHAR(255) NOT NULL,
    pk3_filename VARCHAR(255),
    first_seen_at DATETIME NOT NULL,
    last_seen_at DATETIME NOT NULL,
    pending_restart TINYINT NOT NULL DEFAULT 0,
    PRIMARY KEY (server_id, map_name)
);
CREATE TABLE IF NOT EXISTS server_map_scans (
    server_id BIGINT PRIMARY KEY,
    last_scan_at DATETIME,
    last_scan_ok TINYINT NOT NULL DEFAULT 0,
    last_scan_error TEXT,
    map_count BIGINT NOT NULL DEFAULT 0
);
CREATE TABLE IF NOT EXISTS map_config_defaults (
    map_name VARCHAR(128) PRIMARY KEY,
    gametype VARCHAR(16) NOT NULL DEFAULT '',
    supported_gametypes VARCHAR(64) NOT NULL DEFAULT '',
    default_gametype VARCHAR(16),
    capturelimit INT, timelimit INT, fraglimit INT,
    g_gear VARCHAR(64) NOT NULL DEFAULT '',
    g_gravity INT, g_friendlyfire INT, g_teamdamage INT, g_suddendeath INT, g_followstrict INT,
    g_waverespawns INT, g_bombdefusetime INT, g_bombexplodetime INT, g_swaproles INT,
    g_maxrounds INT, g_matchmode INT, g_respawndelay INT,
    startmessage VARCHAR(255) NOT NULL DEFAULT '',
    skiprandom INT NOT NULL DEFAULT 0,
    bot INT NOT NULL DEFAULT 0,
    custom_commands TEXT NOT NULL,
    source VARCHAR(16) NOT NULL DEFAULT 'user',
    created_at DATETIME NOT NULL DEFAULT CURRENT_TIMESTAMP,
    updated_at DATETIME NOT NULL DEFAULT CURRENT_TIMESTAMP
);
CREATE TABLE IF NOT EXISTS hubs (
    id BIGINT AUTO_INCREMENT PRIMARY KEY,
    name VARCHAR(255) NOT NULL,
    address VARCHAR(255) NOT NULL DEFAULT '',
    status VARCHAR(32) NOT NULL DEFAULT 'offline',
    last_seen DATETIME,
    cert_fingerprint VARCHAR(255) UNIQUE,
    hub_version VARCHAR(255),
    build_hash VARCHAR(255),
    created_at DATETIME NOT NULL DEFAULT CURRENT_TIMESTAMP,
    updated_at DATETIME NOT NULL DEFAULT CURRENT_TIMESTAMP
);
CREATE TABLE IF NOT EXISTS hub_host_info (
    hub_id BIGINT PRIMARY KEY,
    hostname VARCHAR(255) NOT NULL DEFAULT '',
    os VARCHAR(255) NOT NULL DEFAULT '',
    kernel VARCHAR(255) NOT NULL DEFAULT '',
    cpu_model VARCHAR(255) NOT NULL DEFAULT '',
    cpu_cores BIGINT NOT NULL DEFAULT 0,
    total_ram_bytes BIGINT NOT NULL DEFAULT 0,
    disk_total_bytes BIGINT NOT NULL DEFAULT 0,
    public_ip VARCHAR(64),
    external_ip VARCHAR(64),
    urt_installs_json LONGTEXT NOT NULL,
    updated_at DATETIME NOT NULL DEFAULT CURRENT_TIMESTAMP,
    FOREIGN KEY (hub_id) REFERENCES hubs(id) ON DELETE CASCADE
);
CREATE TABLE IF NOT EXISTS hub_host_metrics (
    id BIGINT AUTO_INCREMENT PRIMARY KEY,
    hub_id BIGINT NOT NULL,
    ts DATETIME NOT NULL,
    cpu_pct DOUBLE NOT NULL DEFAULT 0,
    mem_pct DOUBLE NOT NULL DEFAULT 0,
    disk_pct DOUBLE NOT NULL DEFAULT 0,
    load1 DOUBLE NOT NULL DEFAULT 0,
    load5 DOUBLE NOT NULL DEFAULT 0,
    load15 DOUBLE NOT NULL DEFAULT 0,
    uptime_s BIGINT NOT NULL DEFAULT 0,
    KEY idx_hub_metrics_hub_ts (hub_id, ts),
    FOREIGN KEY (hub_id) REFERENCES hubs(id) ON DELETE CASCADE
);
CREATE TABLE IF NOT EXISTS pushed_rights (
    server_id BIGINT NOT NULL,
    client_id BIGINT NOT NULL,
    group_bits BIGINT NOT NULL,
    PRIMARY KEY (server_id, client_id)
);
CREATE TABLE IF NOT EXISTS last_pushed_chat (
    server_id BIGINT PRIMARY KEY,
    time_ns BIGINT NOT NULL
);
CREATE TABLE IF NOT EXISTS bug_reports (
    id BIGINT AUTO_INCREMENT PRIMARY KEY,
    title TEXT NOT NULL,
    description MEDIUMTEXT NOT NULL,
    steps MEDIUMTEXT NOT NULL,
    severity VARCHAR(32) NOT NULL DEFAULT 'normal',
    reporter_email VARCHAR(320),
    status VARCHAR(32) NOT NULL DEFAULT 'new',
    ip_address VARCHAR(64),
    admin_notes MEDIUMTEXT NOT NULL,
    created_at DATETIME NOT NULL DEFAULT CURRENT_TIMESTAMP,
    updated_at DATETIME NOT NULL DEFAULT CURRENT_TIMESTAMP,
    KEY idx_bug_reports_status (status),
    KEY idx_bug_reports_created (created_at)
);
CREATE TABLE IF NOT EXISTS bug_jobs (
    id BIGINT AUTO_INCREMENT PRIMARY KEY,
    bug_report_id BIGINT NOT NULL,
    model VARCHAR(255) NOT NULL DEFAULT '',
    status VARCHAR(32) NOT NULL DEFAULT 'queued',
    branch_name VARCHAR(255) NOT NULL DEFAULT '',
    git_commit VARCHAR(255),
    log LONGTEXT NOT NULL,
    error MEDIUMTEXT,
    created_by BIGINT,
    started_at DATETIME,
    finished_at DATETIME,
    created_at DATETIME NOT NULL DEFAULT CURRENT_TIMESTAMP,
    updated_at DATETIME NOT NULL DEFAULT CURRENT_TIMESTAMP,
    KEY idx_bug_jobs_status (status),
    FOREIGN KEY (bug_report_id) REFERENCES bug_reports(id) ON DELETE CASCADE
)
)";

constexpr std::string_view additions = R"(
clients ADD COLUMN auth VARCHAR(255) NOT NULL DEFAULT '';
clients ADD KEY idx_clients_rights (group_bits);
penalties ADD COLUMN server_id BIGINT;
penalties ADD COLUMN scope VARCHAR(16) NOT NULL DEFAULT 'local';
penalties ADD KEY idx_penalties_server (server_id);
penalties ADD KEY idx_penalties_time (time_add);
audit_log ADD KEY idx_audit_log_created (created_at);
chat_messages ADD COLUMN server_id BIGINT;
chat_messages ADD KEY idx_chat_messages_server (server_id);
audit_log ADD COLUMN server_id BIGINT;
audit_log ADD KEY idx_audit_log_server (server_id);
map_configs ADD COLUMN server_id BIGINT;
map_configs ADD UNIQUE KEY idx_map_configs_server_map (server_id, map_name);
xlr_playerstats ADD COLUMN server_id BIGINT;
xlr_weaponstats ADD COLUMN server_id BIGINT;
xlr_mapstats ADD COLUMN server_id BIGINT;
map_configs ADD COLUMN supported_gametypes VARCHAR(64) NOT NULL DEFAULT '';
map_configs ADD COLUMN default_gametype VARCHAR(16);
map_configs ADD COLUMN g_suddendeath INT;
map_configs ADD COLUMN g_teamdamage INT;
map_configs ADD COLUMN source VARCHAR(16) NOT NULL DEFAULT 'user';
map_config_defaults ADD COLUMN source VARCHAR(16) NOT NULL DEFAULT 'user';
servers ADD COLUMN update_channel VARCHAR(32) NOT NULL DEFAULT 'beta';
servers ADD COLUMN update_interval BIGINT NOT NULL DEFAULT 3600;
servers ADD COLUMN update_enabled TINYINT NOT NULL DEFAULT 1;
servers ADD COLUMN hub_id BIGINT;
servers ADD COLUMN slug VARCHAR(255);
hubs ADD COLUMN update_channel VARCHAR(32) NOT NULL DEFAULT 'beta';
hubs ADD COLUMN update_interval BIGINT NOT NULL DEFAULT 3600;
hubs ADD COLUMN update_enabled TINYINT NOT NULL DEFAULT 1
)";

// Free texts that were created as VARCHAR, as table and column. SQLite does not limit their length.
constexpr auto widened_columns = std::to_array<std::pair<std::string_view, std::string_view>>({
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
});

// Changing the type rewrites the table, so a column that is wide already is left alone.
void widen_column(Connection& connection, std::string_view table, std::string_view column) {
    const auto type = connection.one<std::string>(
        "SELECT data_type FROM information_schema.columns "
        "WHERE table_schema = DATABASE() AND table_name = ? AND column_name = ?",
        table, column);
    if (type != "varchar") return;

    // Only MariaDB allows this default, and only MariaDB executes the comment.
    std::string change = fmt::format("MODIFY {} MEDIUMTEXT NOT NULL /*M! DEFAULT '' */", column);
    // An index on a long text needs a prefix length.
    const std::string index = fmt::format("idx_{}_{}", table, column);
    if (connection.one<std::string>(
            "SELECT index_name FROM information_schema.statistics "
            "WHERE table_schema = DATABASE() AND table_name = ? AND index_name = ?",
            table, index)) {
        change += fmt::format(", DROP KEY {0}, ADD KEY {0} ({1}(255))", index, column);
    }
    log::info("Widening a MySQL column", {{"table", table}, {"column", column}});
    connection.run_once(fmt::format("ALTER TABLE {} {}", table, change));
}

// The server checks an account's rights before it looks for the table or column.
constexpr std::array rights_probes{
    "CREATE TABLE quorvane_check LIKE quorvane_absent",
    "ALTER TABLE quorvane_absent ADD COLUMN id INT",
    "INSERT INTO quorvane_absent (id) VALUES (1) ON DUPLICATE KEY UPDATE id = id",
    "CREATE TABLE quorvane_check (id INT, FOREIGN KEY (absent) REFERENCES quorvane_absent (id))",
};

}  // namespace

void check_mysql(Connection& connection) {
    for (const char* const probe : rights_probes) {
        try {
            connection.run_once(probe);
        } catch (const StorageError& error) {
            if (error.detail.find("doesn't exist") == error.detail.npos) throw;
        }
    }
    // Foreign keys to these tables need ids of the same type.
    const auto foreign_table = connection.one<std::string>(
        "SELECT table_name FROM information_schema.columns WHERE table_schema = DATABASE() "
        "AND table_name IN ('clients', 'admin_users', 'hubs', 'bug_reports') GROUP BY table_name "
        "HAVING SUM(column_name = 'id' AND column_type IN ('bigint', 'bigint(20)')) = 0");
    if (foreign_table) throw Error("the table '{}' belongs to another program", *foreign_table);
}

void migrate_mysql(Connection& connection) {
    for (const std::string_view table : split(tables, ';')) {
        connection.run_once(fmt::format(
            "{} ENGINE=InnoDB DEFAULT CHARSET=utf8mb4 COLLATE=utf8mb4_bin", trim(table)));
    }
    for (const std::string_view addition : split(additions, ';')) {
        try {
            connection.run_once(fmt::format("ALTER TABLE {}", trim(addition)));
        } catch (const StorageError& error) {
            // The column or index already exists.
            if (!trim(error.detail).starts_with("Duplicate")) throw;
        }
    }
    for (const auto& [table, column] : widened_columns) widen_column(connection, table, column);
    insert_seed_rows(connection);
}

}  // namespace qv::sql
