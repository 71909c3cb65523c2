#include "storage/sqlite/schema.h"

#include <array>
#include <string>

#include "base/text.h"
#include "storage/seeds.h"

namespace qv::sql {

namespace {

// The migrations. Every script runs at every start, which upgrades a database of any version. Never
// edit a released script: add a new one. Semicolons may appear only at the end of a statement.
constexpr std::array scripts{
    // 1: players, their names and penalties
    R"(
CREATE TABLE IF NOT EXISTS groups (
    id INTEGER PRIMARY KEY,
    name TEXT NOT NULL,
    keyword TEXT NOT NULL UNIQUE,
    level INTEGER NOT NULL DEFAULT 0,
    time_add TEXT NOT NULL DEFAULT (datetime('now')),
    time_edit TEXT NOT NULL DEFAULT (datetime('now'))
);
CREATE TABLE IF NOT EXISTS clients (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    guid TEXT NOT NULL UNIQUE,
    pbid TEXT NOT NULL DEFAULT '',
    name TEXT NOT NULL DEFAULT '',
    ip TEXT,
    greeting TEXT NOT NULL DEFAULT '',
    login TEXT NOT NULL DEFAULT '',
    password TEXT NOT NULL DEFAULT '',
    group_bits INTEGER NOT NULL DEFAULT 0,
    auto_login INTEGER NOT NULL DEFAULT 1,
    time_add TEXT NOT NULL DEFAULT (datetime('now')),
    time_edit TEXT NOT NULL DEFAULT (datetime('now')),
    last_visit TEXT
);
CREATE INDEX IF NOT EXISTS idx_clients_guid ON clients(guid);
CREATE INDEX IF NOT EXISTS idx_clients_name ON clients(name);
CREATE TABLE IF NOT EXISTS aliases (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    client_id INTEGER NOT NULL REFERENCES clients(id),
    alias TEXT NOT NULL,
    num_used INTEGER NOT NULL DEFAULT 1,
    time_add TEXT NOT NULL DEFAULT (datetime('now')),
    time_edit TEXT NOT NULL DEFAULT (datetime('now'))
);
CREATE INDEX IF NOT EXISTS idx_aliases_client ON aliases(client_id);
CREATE TABLE IF NOT EXISTS penalties (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    type TEXT NOT NULL,
    client_id INTEGER NOT NULL REFERENCES clients(id),
    admin_id INTEGER,
    duration INTEGER,
    reason TEXT NOT NULL DEFAULT '',
    keyword TEXT NOT NULL DEFAULT '',
    inactive INTEGER NOT NULL DEFAULT 0,
    time_add TEXT NOT NULL DEFAULT (datetime('now')),
    time_edit TEXT NOT NULL DEFAULT (datetime('now')),
    time_expire TEXT
);
CREATE INDEX IF NOT EXISTS idx_penalties_client ON penalties(client_id);
CREATE INDEX IF NOT EXISTS idx_penalties_type ON penalties(type);
)",
    // 2: skill statistics
    R"(
CREATE TABLE IF NOT EXISTS xlr_playerstats (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    client_id INTEGER NOT NULL UNIQUE,
    kills INTEGER NOT NULL DEFAULT 0,
    deaths INTEGER NOT NULL DEFAULT 0,
    teamkills INTEGER NOT NULL DEFAULT 0,
    teamdeaths INTEGER NOT NULL DEFAULT 0,
    suicides INTEGER NOT NULL DEFAULT 0,
    ratio REAL NOT NULL DEFAULT 0.0,
    skill REAL NOT NULL DEFAULT 1000.0,
    assists INTEGER NOT NULL DEFAULT 0,
    assistskill REAL NOT NULL DEFAULT 0.0,
    curstreak INTEGER NOT NULL DEFAULT 0,
    winstreak INTEGER NOT NULL DEFAULT 0,
    losestreak INTEGER NOT NULL DEFAULT 0,
    rounds INTEGER NOT NULL DEFAULT 0,
    smallestratio REAL NOT NULL DEFAULT 0.0,
    biggestratio REAL NOT NULL DEFAULT 0.0,
    smalleststreak INTEGER NOT NULL DEFAULT 0,
    biggeststreak INTEGER NOT NULL DEFAULT 0,
    FOREIGN KEY (client_id) REFERENCES clients(id)
);
CREATE INDEX IF NOT EXISTS idx_xlr_playerstats_client_id ON xlr_playerstats(client_id);
CREATE INDEX IF NOT EXISTS idx_xlr_playerstats_skill ON xlr_playerstats(skill);
CREATE TABLE IF NOT EXISTS xlr_weaponstats (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    client_id INTEGER NOT NULL,
    name VARCHAR(64) NOT NULL,
    kills INTEGER NOT NULL DEFAULT 0,
    deaths INTEGER NOT NULL DEFAULT 0,
    teamkills INTEGER NOT NULL DEFAULT 0,
    teamdeaths INTEGER NOT NULL DEFAULT 0,
    suicides INTEGER NOT NULL DEFAULT 0,
    headshots INTEGER NOT NULL DEFAULT 0,
    UNIQUE(client_id, name),
    FOREIGN KEY (client_id) REFERENCES clients(id)
);
CREATE TABLE IF NOT EXISTS xlr_weaponusage (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    name VARCHAR(64) NOT NULL UNIQUE,
    kills INTEGER NOT NULL DEFAULT 0,
    deaths INTEGER NOT NULL DEFAULT 0,
    teamkills INTEGER NOT NULL DEFAULT 0,
    teamdeaths INTEGER NOT NULL DEFAULT 0,
    suicides INTEGER NOT NULL DEFAULT 0,
    headshots INTEGER NOT NULL DEFAULT 0
);
CREATE TABLE IF NOT EXISTS xlr_bodyparts (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    client_id INTEGER NOT NULL,
    name VARCHAR(64) NOT NULL,
    kills INTEGER NOT NULL DEFAULT 0,
    deaths INTEGER NOT NULL DEFAULT 0,
    teamkills INTEGER NOT NULL DEFAULT 0,
    teamdeaths INTEGER NOT NULL DEFAULT 0,
    suicides INTEGER NOT NULL DEFAULT 0,
    UNIQUE(client_id, name),
    FOREIGN KEY (client_id) REFERENCES clients(id)
);
CREATE TABLE IF NOT EXISTS xlr_opponents (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    client_id INTEGER NOT NULL,
    target_id INTEGER NOT NULL,
    kills INTEGER NOT NULL DEFAULT 0,
    deaths INTEGER NOT NULL DEFAULT 0,
    retals INTEGER NOT NULL DEFAULT 0,
    UNIQUE(client_id, target_id),
    FOREIGN KEY (client_id) REFERENCES clients(id),
    FOREIGN KEY (target_id) REFERENCES clients(id)
);
CREATE TABLE IF NOT EXISTS xlr_mapstats (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    name VARCHAR(64) NOT NULL UNIQUE,
    kills INTEGER NOT NULL DEFAULT 0,
    suicides INTEGER NOT NULL DEFAULT 0,
    teamkills INTEGER NOT NULL DEFAULT 0,
    rounds INTEGER NOT NULL DEFAULT 0
);
CREATE TABLE IF NOT EXISTS xlr_history (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    client_id INTEGER NOT NULL,
    kills INTEGER NOT NULL DEFAULT 0,
    deaths INTEGER NOT NULL DEFAULT 0,
    skill REAL NOT NULL DEFAULT 0.0,
    time_add DATETIME DEFAULT CURRENT_TIMESTAMP,
    FOREIGN KEY (client_id) REFERENCES clients(id)
);
CREATE INDEX IF NOT EXISTS idx_xlr_history_client_id ON xlr_history(client_id);
)",
    // 3: web accounts
    R"(
CREATE TABLE IF NOT EXISTS admin_users (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    username TEXT NOT NULL UNIQUE,
    password_hash TEXT NOT NULL,
    role TEXT NOT NULL DEFAULT 'admin',
    created_at TEXT NOT NULL DEFAULT (datetime('now')),
    updated_at TEXT NOT NULL DEFAULT (datetime('now'))
);
CREATE TABLE IF NOT EXISTS audit_log (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    admin_user_id INTEGER,
    action TEXT NOT NULL,
    detail TEXT NOT NULL DEFAULT '',
    ip_address TEXT,
    created_at TEXT NOT NULL DEFAULT (datetime('now')),
    FOREIGN KEY (admin_user_id) REFERENCES admin_users(id)
);
CREATE INDEX IF NOT EXISTS idx_audit_log_admin ON audit_log(admin_user_id);
CREATE INDEX IF NOT EXISTS idx_audit_log_action ON audit_log(action);
)",
    // 4: chat, votes, notes
    R"(
CREATE TABLE IF NOT EXISTS chat_messages (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    client_id INTEGER NOT NULL,
    client_name TEXT NOT NULL DEFAULT '',
    channel TEXT NOT NULL DEFAULT 'SAY',
    message TEXT NOT NULL DEFAULT '',
    time_add TEXT NOT NULL DEFAULT (datetime('now')),
    FOREIGN KEY (client_id) REFERENCES clients(id)
);
CREATE INDEX IF NOT EXISTS idx_chat_messages_time ON chat_messages(time_add);
CREATE INDEX IF NOT EXISTS idx_chat_messages_client ON chat_messages(client_id);
CREATE TABLE IF NOT EXISTS vote_history (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    client_id INTEGER NOT NULL,
    client_name TEXT NOT NULL DEFAULT '',
    vote_type TEXT NOT NULL DEFAULT '',
    vote_data TEXT NOT NULL DEFAULT '',
    time_add TEXT NOT NULL DEFAULT (datetime('now')),
    FOREIGN KEY (client_id) REFERENCES clients(id)
);
CREATE INDEX IF NOT EXISTS idx_vote_history_time ON vote_history(time_add);
CREATE TABLE IF NOT EXISTS admin_notes (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    admin_user_id INTEGER NOT NULL UNIQUE,
    content TEXT NOT NULL DEFAULT '',
    updated_at TEXT NOT NULL DEFAULT (datetime('now')),
    FOREIGN KEY (admin_user_id) REFERENCES admin_users(id)
);
)",
    // 5: the players' game accounts
    "ALTER TABLE clients ADD COLUMN auth TEXT NOT NULL DEFAULT ''",
    // 6: several servers
    R"(
CREATE TABLE IF NOT EXISTS servers (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    name TEXT NOT NULL,
    address TEXT NOT NULL,
    port INTEGER NOT NULL DEFAULT 27960,
    status TEXT NOT NULL DEFAULT 'offline',
    current_map TEXT,
    player_count INTEGER NOT NULL DEFAULT 0,
    max_clients INTEGER NOT NULL DEFAULT 0,
    last_seen DATETIME,
    config_json TEXT,
    config_version INTEGER NOT NULL DEFAULT 0,
    cert_fingerprint TEXT,
    created_at DATETIME NOT NULL DEFAULT CURRENT_TIMESTAMP,
    updated_at DATETIME NOT NULL DEFAULT CURRENT_TIMESTAMP
);
ALTER TABLE penalties ADD COLUMN server_id INTEGER REFERENCES servers(id);
ALTER TABLE penalties ADD COLUMN scope TEXT NOT NULL DEFAULT 'local';
ALTER TABLE chat_messages ADD COLUMN server_id INTEGER REFERENCES servers(id);
CREATE TABLE IF NOT EXISTS sync_queue (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    entity_type TEXT NOT NULL,
    entity_id INTEGER,
    action TEXT NOT NULL,
    payload TEXT NOT NULL,
    server_id INTEGER,
    retry_count INTEGER NOT NULL DEFAULT 0,
    created_at DATETIME NOT NULL DEFAULT CURRENT_TIMESTAMP,
    synced_at DATETIME
);
CREATE INDEX IF NOT EXISTS idx_sync_queue_unsynced ON sync_queue(synced_at) WHERE synced_at IS NULL;
CREATE INDEX IF NOT EXISTS idx_sync_queue_entity ON sync_queue(entity_type, action);
CREATE INDEX IF NOT EXISTS idx_servers_status ON servers(status);
CREATE INDEX IF NOT EXISTS idx_penalties_server ON penalties(server_id);
CREATE INDEX IF NOT EXISTS idx_penalties_scope ON penalties(scope);
CREATE INDEX IF NOT EXISTS idx_chat_messages_server ON chat_messages(server_id);
)",
    // 7: settings of a map
    R"(
CREATE TABLE IF NOT EXISTS map_configs (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    map_name VARCHAR(128) NOT NULL,
    gametype VARCHAR(16) NOT NULL DEFAULT '',
    capturelimit INTEGER, timelimit INTEGER, fraglimit INTEGER,
    g_gear VARCHAR(64) NOT NULL DEFAULT '',
    g_gravity INTEGER, g_friendlyfire INTEGER, g_followstrict INTEGER, g_waverespawns INTEGER,
    g_bombdefusetime INTEGER, g_bombexplodetime INTEGER, g_swaproles INTEGER, g_maxrounds INTEGER,
    g_matchmode INTEGER, g_respawndelay INTEGER,
    startmessage VARCHAR(255) NOT NULL DEFAULT '',
    skiprandom INTEGER NOT NULL DEFAULT 0,
    bot INTEGER NOT NULL DEFAULT 0,
    custom_commands TEXT NOT NULL DEFAULT '',
    created_at DATETIME NOT NULL DEFAULT CURRENT_TIMESTAMP,
    updated_at DATETIME NOT NULL DEFAULT CURRENT_TIMESTAMP,
    UNIQUE(map_name)
);
)",
    // 8: update channel of a server
    "ALTER TABLE servers ADD COLUMN update_channel TEXT NOT NULL DEFAULT 'beta'",
    // 9: which server a row belongs to
    R"(
ALTER TABLE audit_log ADD COLUMN server_id INTEGER REFERENCES servers(id);
CREATE INDEX IF NOT EXISTS idx_audit_log_server ON audit_log(server_id);
ALTER TABLE map_configs ADD COLUMN server_id INTEGER REFERENCES servers(id);
CREATE UNIQUE INDEX IF NOT EXISTS idx_map_configs_server_map ON map_configs(server_id, map_name);
CREATE INDEX IF NOT EXISTS idx_map_configs_server ON map_configs(server_id);
ALTER TABLE xlr_playerstats ADD COLUMN server_id INTEGER REFERENCES servers(id);
CREATE INDEX IF NOT EXISTS idx_xlr_playerstats_server ON xlr_playerstats(server_id);
ALTER TABLE xlr_weaponstats ADD COLUMN server_id INTEGER REFERENCES servers(id);
CREATE INDEX IF NOT EXISTS idx_xlr_weaponstats_server ON xlr_weaponstats(server_id);
ALTER TABLE xlr_mapstats ADD COLUMN server_id INTEGER REFERENCES servers(id);
CREATE INDEX IF NOT EXISTS idx_xlr_mapstats_server ON xlr_mapstats(server_id);
)",
    // 10: map files that repositories offer
    R"(
CREATE TABLE IF NOT EXISTS map_repo_entries (
    filename TEXT PRIMARY KEY,
    size BIGINT,
    mtime TEXT,
    source_url TEXT NOT NULL,
    last_seen_at TEXT NOT NULL
);
CREATE INDEX IF NOT EXISTS idx_map_repo_entries_filename_lower ON map_repo_entries(LOWER(filename));
CREATE INDEX IF NOT EXISTS idx_map_repo_entries_last_seen ON map_repo_entries(last_seen_at);
)",
    // 11: maps installed on a server
    R"(
CREATE TABLE IF NOT EXISTS server_maps (
    server_id INTEGER NOT NULL,
    map_name TEXT NOT NULL,
    pk3_filename TEXT,
    first_seen_at TEXT NOT NULL,
    last_seen_at TEXT NOT NULL,
    pending_restart INTEGER NOT NULL DEFAULT 0,
    PRIMARY KEY (server_id, map_name)
);
CREATE INDEX IF NOT EXISTS idx_server_maps_server ON server_maps(server_id);
CREATE INDEX IF NOT EXISTS idx_server_maps_name_lower ON server_maps(LOWER(map_name));
CREATE TABLE IF NOT EXISTS server_map_scans (
    server_id INTEGER PRIMARY KEY,
    last_scan_at TEXT,
    last_scan_ok INTEGER NOT NULL DEFAULT 0,
    last_scan_error TEXT,
    map_count INTEGER NOT NULL DEFAULT 0
);
)",
    // 12: more settings of a map, and their defaults
    R"(
ALTER TABLE map_configs ADD COLUMN supported_gametypes VARCHAR(64) NOT NULL DEFAULT '';
ALTER TABLE map_configs ADD COLUMN default_gametype VARCHAR(16);
ALTER TABLE map_configs ADD COLUMN g_suddendeath INTEGER;
ALTER TABLE map_configs ADD COLUMN g_teamdamage INTEGER;
ALTER TABLE map_configs ADD COLUMN source VARCHAR(16) NOT NULL DEFAULT 'user';
CREATE TABLE IF NOT EXISTS map_config_defaults (
    map_name VARCHAR(128) PRIMARY KEY,
    gametype VARCHAR(16) NOT NULL DEFAULT '',
    supported_gametypes VARCHAR(64) NOT NULL DEFAULT '',
    default_gametype VARCHAR(16),
    capturelimit INTEGER, timelimit INTEGER, fraglimit INTEGER,
    g_gear VARCHAR(64) NOT NULL DEFAULT '',
    g_gravity INTEGER, g_friendlyfire INTEGER, g_teamdamage INTEGER, g_suddendeath INTEGER,
    g_followstrict INTEGER, g_waverespawns INTEGER, g_bombdefusetime INTEGER,
    g_bombexplodetime INTEGER, g_swaproles INTEGER, g_maxrounds INTEGER, g_matchmode INTEGER,
    g_respawndelay INTEGER,
    startmessage VARCHAR(255) NOT NULL DEFAULT '',
    skiprandom INTEGER NOT NULL DEFAULT 0,
    bot INTEGER NOT NULL DEFAULT 0,
    custom_commands TEXT NOT NULL DEFAULT '',
    source VARCHAR(16) NOT NULL DEFAULT 'user',
    created_at DATETIME NOT NULL DEFAULT CURRENT_TIMESTAMP,
    updated_at DATETIME NOT NULL DEFAULT CURRENT_TIMESTAMP
);
ALTER TABLE map_config_defaults ADD COLUMN source VARCHAR(16) NOT NULL DEFAULT 'user';
)",
    // 13: update interval of a server
    "ALTER TABLE servers ADD COLUMN update_interval INTEGER NOT NULL DEFAULT 3600",
    // 14: hubs and their machines
    R"(
CREATE TABLE IF NOT EXISTS hubs (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    name TEXT NOT NULL,
    address TEXT NOT NULL DEFAULT '',
    status TEXT NOT NULL DEFAULT 'offline',
    last_seen DATETIME,
    cert_fingerprint TEXT UNIQUE,
    hub_version TEXT,
    build_hash TEXT,
    created_at DATETIME NOT NULL DEFAULT CURRENT_TIMESTAMP,
    updated_at DATETIME NOT NULL DEFAULT CURRENT_TIMESTAMP
);
CREATE TABLE IF NOT EXISTS hub_host_info (
    hub_id INTEGER PRIMARY KEY REFERENCES hubs(id) ON DELETE CASCADE,
    hostname TEXT NOT NULL DEFAULT '',
    os TEXT NOT NULL DEFAULT '',
    kernel TEXT NOT NULL DEFAULT '',
    cpu_model TEXT NOT NULL DEFAULT '',
    cpu_cores INTEGER NOT NULL DEFAULT 0,
    total_ram_bytes INTEGER NOT NULL DEFAULT 0,
    disk_total_bytes INTEGER NOT NULL DEFAULT 0,
    public_ip TEXT,
    external_ip TEXT,
    urt_installs_json TEXT NOT NULL DEFAULT '[]',
    updated_at DATETIME NOT NULL DEFAULT CURRENT_TIMESTAMP
);
CREATE TABLE IF NOT EXISTS hub_host_metrics (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    hub_id INTEGER NOT NULL REFERENCES hubs(id) ON DELETE CASCADE,
    ts DATETIME NOT NULL,
    cpu_pct REAL NOT NULL DEFAULT 0,
    mem_pct REAL NOT NULL DEFAULT 0,
    disk_pct REAL NOT NULL DEFAULT 0,
    load1 REAL NOT NULL DEFAULT 0,
    load5 REAL NOT NULL DEFAULT 0,
    load15 REAL NOT NULL DEFAULT 0,
    uptime_s INTEGER NOT NULL DEFAULT 0
);
CREATE INDEX IF NOT EXISTS idx_hub_metrics_hub_ts ON hub_host_metrics(hub_id, ts);
ALTER TABLE servers ADD COLUMN hub_id INTEGER REFERENCES hubs(id);
ALTER TABLE servers ADD COLUMN slug TEXT;
)",
    // 15 to 17: hub update settings, and the switch for automatic updates
    "ALTER TABLE hubs ADD COLUMN update_channel TEXT NOT NULL DEFAULT 'beta'",
    "ALTER TABLE hubs ADD COLUMN update_interval INTEGER NOT NULL DEFAULT 3600",
    R"(
ALTER TABLE servers ADD COLUMN update_enabled INTEGER NOT NULL DEFAULT 1;
ALTER TABLE hubs ADD COLUMN update_enabled INTEGER NOT NULL DEFAULT 1;
)",
    // 18: player groups
    R"(
CREATE TABLE IF NOT EXISTS player_groups (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    name TEXT NOT NULL UNIQUE,
    description TEXT NOT NULL DEFAULT '',
    created_at TEXT NOT NULL DEFAULT (datetime('now')),
    updated_at TEXT NOT NULL DEFAULT (datetime('now'))
);
CREATE TABLE IF NOT EXISTS player_group_members (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    player_group_id INTEGER NOT NULL REFERENCES player_groups(id) ON DELETE CASCADE,
    client_guid TEXT NOT NULL,
    group_bits INTEGER NOT NULL DEFAULT 0,
    note TEXT NOT NULL DEFAULT '',
    created_at TEXT NOT NULL DEFAULT (datetime('now')),
    updated_at TEXT NOT NULL DEFAULT (datetime('now')),
    UNIQUE(player_group_id, client_guid)
);
CREATE TABLE IF NOT EXISTS server_player_groups (
    server_id INTEGER NOT NULL REFERENCES servers(id) ON DELETE CASCADE,
    player_group_id INTEGER NOT NULL REFERENCES player_groups(id) ON DELETE CASCADE,
    priority INTEGER NOT NULL DEFAULT 100,
    PRIMARY KEY (server_id, player_group_id)
);
CREATE INDEX IF NOT EXISTS idx_player_group_members_group ON player_group_members(player_group_id);
CREATE INDEX IF NOT EXISTS idx_player_group_members_guid ON player_group_members(client_guid);
CREATE INDEX IF NOT EXISTS idx_server_player_groups_server ON server_player_groups(server_id);
)",
    // 19: players seen on a server
    R"(
CREATE TABLE IF NOT EXISTS server_clients (
    server_id INTEGER NOT NULL,
    client_guid TEXT NOT NULL,
    last_name TEXT,
    last_ip TEXT,
    last_auth TEXT,
    first_seen TEXT NOT NULL DEFAULT (datetime('now')),
    last_seen TEXT NOT NULL DEFAULT (datetime('now')),
    PRIMARY KEY (server_id, client_guid)
);
CREATE INDEX IF NOT EXISTS idx_server_clients_server ON server_clients(server_id);
CREATE INDEX IF NOT EXISTS idx_server_clients_guid ON server_clients(client_guid);
)",
    // 20: bug reports
    R"(
CREATE TABLE IF NOT EXISTS bug_reports (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    title TEXT NOT NULL,
    description TEXT NOT NULL DEFAULT '',
    steps TEXT NOT NULL DEFAULT '',
    severity TEXT NOT NULL DEFAULT 'normal',
    reporter_email TEXT,
    status TEXT NOT NULL DEFAULT 'new',
    ip_address TEXT,
    admin_notes TEXT NOT NULL DEFAULT '',
    created_at TEXT NOT NULL DEFAULT (datetime('now')),
    updated_at TEXT NOT NULL DEFAULT (datetime('now'))
);
CREATE INDEX IF NOT EXISTS idx_bug_reports_status ON bug_reports(status);
CREATE INDEX IF NOT EXISTS idx_bug_reports_created ON bug_reports(created_at);
CREATE TABLE IF NOT EXISTS bug_jobs (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    bug_report_id INTEGER NOT NULL REFERENCES bug_reports(id) ON DELETE CASCADE,
    model TEXT NOT NULL DEFAULT '',
    status TEXT NOT NULL DEFAULT 'queued',
    branch_name TEXT NOT NULL DEFAULT '',
    git_commit TEXT,
    log TEXT NOT NULL DEFAULT '',
    error TEXT,
    created_by INTEGER,
    started_at TEXT,
    finished_at TEXT,
    created_at TEXT NOT NULL DEFAULT (datetime('now')),
    updated_at TEXT NOT NULL DEFAULT (datetime('now'))
);
CREATE INDEX IF NOT EXISTS idx_bug_jobs_report ON bug_jobs(bug_report_id);
CREATE INDEX IF NOT EXISTS idx_bug_jobs_status ON bug_jobs(status);
)",
    // 21: indexes for the web interface's lists
    R"(
CREATE INDEX IF NOT EXISTS idx_penalties_bans ON penalties(time_add)
    WHERE +type IN ('Ban', 'TempBan');
CREATE INDEX IF NOT EXISTS idx_penalties_client_type ON penalties(client_id, type, inactive);
CREATE INDEX IF NOT EXISTS idx_penalties_active ON penalties(type, inactive);
CREATE INDEX IF NOT EXISTS idx_audit_log_created ON audit_log(created_at);
)",
    // 22: the rights that each bot last pushed, and an index for the rights in every heartbeat
    R"(
CREATE TABLE IF NOT EXISTS pushed_rights (
    server_id INTEGER NOT NULL,
    client_id INTEGER NOT NULL,
    group_bits INTEGER NOT NULL,
    PRIMARY KEY (server_id, client_id)
);
CREATE INDEX IF NOT EXISTS idx_clients_with_rights ON clients(guid, group_bits, name)
    WHERE group_bits <> 0;
)",
    // 23: the exact time of the chat line that each bot last pushed
    R"(
CREATE TABLE IF NOT EXISTS last_pushed_chat (
    server_id INTEGER PRIMARY KEY,
    time_ns INTEGER NOT NULL
);
)",
    // 24: no longer used
    R"(
CREATE TABLE IF NOT EXISTS unpushed_rights (
    client_id INTEGER PRIMARY KEY
);
)",
    // 25: replaces an index that script 21 used to create
    R"(
DROP INDEX IF EXISTS idx_clients_last_visit;
CREATE INDEX IF NOT EXISTS idx_clients_last_seen ON clients(COALESCE(last_visit, time_add));
)",
    // 26: an index for deleting old items of the queue
    R"(
CREATE INDEX IF NOT EXISTS idx_sync_queue_synced ON sync_queue(synced_at)
    WHERE synced_at IS NOT NULL;
)",
};

bool is_already_applied(std::string_view error) {
    return error.find("duplicate column") != error.npos ||
           error.find("already exists") != error.npos;
}

}  // namespace

void migrate_sqlite(Connection& connection) {
    for (const std::string_view script : scripts) {
        for (const std::string_view statement : split(script, ';')) {
            if (trim(statement).empty()) continue;
            try {
                connection.run_once(std::string(statement));
            } catch (const StorageError& error) {
                if (!is_already_applied(error.what())) throw;
            }
        }
    }
    insert_seed_rows(connection);
}

}  // namespace qv::sql
