#include <algorithm>
#include <map>
#include <set>

#include "base/text.h"
#include "model/player_groups.h"
#include "storage/records.h"
#include "storage/sqlite/sqlite_storage.h"

namespace qv {

using sql::select;
using Bits = std::uint64_t;  // stored with the same 64 bits as a signed number

namespace {

constexpr std::string_view select_members =
    "SELECT m.id, m.player_group_id, m.client_guid, c.name, m.group_bits, m.note, m.created_at, "
    "m.updated_at FROM player_group_members m LEFT JOIN clients c ON c.guid = m.client_guid ";

}  // namespace

std::vector<PlayerGroup> SqliteStorage::list_player_groups() {
    return database_.all<PlayerGroup>(select<PlayerGroup>("ORDER BY name"));
}

std::optional<PlayerGroup> SqliteStorage::get_player_group(Id id) {
    return database_.one<PlayerGroup>(select<PlayerGroup>("WHERE id = ?"), id);
}

Storage::Id SqliteStorage::create_player_group(std::string_view name,
                                               std::string_view description) {
    const Time at = now();
    return database_.insert(
        "player_groups",
        {{"name", name}, {"description", description}, {"created_at", at}, {"updated_at", at}});
}

void SqliteStorage::update_player_group(Id id, std::string_view name,
                                        std::string_view description) {
    database_.update("player_groups",
                     {{"name", name}, {"description", description}, {"updated_at", now()}}, id);
}

void SqliteStorage::delete_player_group(Id id) {
    database_.execute("DELETE FROM player_groups WHERE id = ?", id);
}

std::vector<PlayerGroupMember> SqliteStorage::list_player_group_members(Id player_group_id) {
    return database_.all<PlayerGroupMember>(
        fmt::format("{}WHERE m.player_group_id = ? ORDER BY COALESCE(c.name, m.client_guid)",
                    select_members),
        player_group_id);
}

std::optional<PlayerGroupMember> SqliteStorage::get_player_group_member(
    Id player_group_id, std::string_view client_guid) {
    return database_.one<PlayerGroupMember>(
        fmt::format("{}WHERE m.player_group_id = ? AND m.client_guid = ?", select_members),
        player_group_id, client_guid);
}

Storage::Id SqliteStorage::upsert_player_group_member(Id player_group_id,
                                                      std::string_view client_guid, Bits group_bits,
                                                      std::string_view note) {
    using enum sql::Existing;
    return database_.transaction([&, at = now()](sql::Connection& db) {
        db.upsert("player_group_members", {{"player_group_id", player_group_id, Key},
                                           {"client_guid", client_guid, Key},
                                           {"group_bits", group_bits},
                                           {"note", note},
                                           {"created_at", at, Keep},
                                           {"updated_at", at}});
        return *db.one<Id>(
            "SELECT id FROM player_group_members WHERE player_group_id = ? AND client_guid = ?",
            player_group_id, client_guid);
    });
}

void SqliteStorage::delete_player_group_member(Id player_group_id, std::string_view client_guid) {
    database_.execute(
        "DELETE FROM player_group_members WHERE player_group_id = ? AND client_guid = ?",
        player_group_id, client_guid);
}

std::vector<PlayerGroup> SqliteStorage::get_server_player_groups(Id server_id) {
    return database_.all<PlayerGroup>(
        "SELECT pg.id, pg.name, pg.description, pg.created_at, pg.updated_at FROM player_groups pg "
        "JOIN server_player_groups spg ON spg.player_group_id = pg.id WHERE spg.server_id = ? "
        "ORDER BY spg.priority, pg.name",
        server_id);
}

void SqliteStorage::set_server_player_groups(Id server_id,
                                             const std::vector<Id>& player_group_ids) {
    database_.transaction([&](sql::Connection& db) {
        db.execute("DELETE FROM server_player_groups WHERE server_id = ?", server_id);
        std::int64_t priority = 0;
        for (const Id group : player_group_ids) {
            db.execute(
                "INSERT INTO server_player_groups (server_id, player_group_id, priority) "
                "VALUES (?, ?, ?)",
                server_id, group, priority);
            priority += 10;
        }
    });
}

std::optional<Bits> SqliteStorage::get_effective_permission_for_guid(Id server_id,
                                                                     std::string_view client_guid) {
    const auto bits = database_.all<Bits>(
        "SELECT m.group_bits FROM player_group_members m JOIN server_player_groups spg "
        "ON spg.player_group_id = m.player_group_id WHERE spg.server_id = ? AND m.client_guid = ?",
        server_id, client_guid);
    if (bits.empty()) return std::nullopt;
    return std::ranges::max(bits);
}

void SqliteStorage::record_server_client(Id server_id, std::string_view client_guid,
                                         std::optional<std::string_view> name,
                                         std::optional<std::string_view> ip,
                                         std::optional<std::string_view> auth) {
    database_.write([&](sql::Connection& db) {
        write_server_client(db, server_id, client_guid, name, ip, auth);
    });
}

void SqliteStorage::write_server_client(sql::Connection& db, Id server_id,
                                        std::string_view client_guid,
                                        std::optional<std::string_view> name,
                                        std::optional<std::string_view> ip,
                                        std::optional<std::string_view> auth) {
    using enum sql::Existing;
    const Time at = now();
    db.upsert("server_clients", {{"server_id", server_id, Key},
                                 {"client_guid", client_guid, Key},
                                 {"last_name", name, KeepIfAbsent},
                                 {"last_ip", ip, KeepIfAbsent},
                                 {"last_auth", auth, KeepIfAbsent},
                                 {"first_seen", at, Keep},
                                 {"last_seen", at}});
}

namespace {

using Text = std::optional<std::string>;
using EffectiveUsers = std::map<std::string, EffectiveUser, std::less<>>;

// The higher rights win; equal ones keep the source that came first.
void grant(EffectiveUsers& users, EffectiveUser grant) {
    const auto [entry, is_new] = users.try_emplace(grant.client_guid, grant);
    EffectiveUser& user = entry->second;
    if (is_new || grant.group_bits <= user.group_bits) return;
    if (user.client_name) grant.client_name = user.client_name;
    user = std::move(grant);
}

EffectiveUsers effective_users(sql::Connection& db, Storage::Id server_id) {
    EffectiveUsers users;
    using LocalRow = std::tuple<std::string, Bits, Text>;
    for (auto& [guid, bits, name] :
         db.all<LocalRow>("SELECT guid, group_bits, name FROM clients WHERE group_bits <> 0")) {
        grant(users, {guid, name, bits, "Local", {}});
    }
    using Member = std::tuple<std::string, Bits, std::string, Storage::Id, Text>;
    for (auto& [guid, bits, group, group_id, name] :
         db.all<Member>("SELECT m.client_guid, m.group_bits, pg.name, pg.id, c.name "
                        "FROM player_group_members m "
                        "JOIN server_player_groups spg ON spg.player_group_id = m.player_group_id "
                        "JOIN player_groups pg ON pg.id = m.player_group_id "
                        "LEFT JOIN clients c ON c.guid = m.client_guid "
                        "WHERE spg.server_id = ? ORDER BY spg.priority, pg.name",
                        server_id)) {
        grant(users, {guid, name, bits, group, group_id});
    }
    return users;
}

// The identifiers of all players with an active ban.
struct BannedIdentifiers {
    std::set<std::string, std::less<>> guids, ips, auths, aliases;

    explicit BannedIdentifiers(sql::Connection& db) {
        constexpr std::string_view active =
            "p.type IN ('Ban', 'TempBan') AND p.inactive = 0 AND "
            "(p.time_expire IS NULL OR p.time_expire > ?)";
        const Time at = now();
        using Player = std::tuple<std::string, std::string, std::string>;
        for (auto& [guid, ip, auth] :
             db.all<Player>(fmt::format("SELECT DISTINCT c.guid, c.ip, c.auth FROM penalties p "
                                        "JOIN clients c ON c.id = p.client_id WHERE {}",
                                        active),
                            at)) {
            guids.insert(guid);
            if (!ip.empty()) ips.insert(ip);
            if (!auth.empty()) auths.insert(auth);
        }
        for (const std::string& alias : db.all<std::string>(
                 fmt::format("SELECT DISTINCT a.alias FROM aliases a "
                             "JOIN penalties p ON p.client_id = a.client_id WHERE {}",
                             active),
                 at)) {
            if (!trim(alias).empty()) aliases.insert(lower(trim(alias)));
        }
    }

    void mark(KnownUser& user) const {
        user.banned = guids.contains(user.client_guid);
        if (user.banned) return;
        if (user.auth && auths.contains(*user.auth)) user.evasion.emplace_back("auth");
        if (user.ip && ips.contains(*user.ip)) user.evasion.emplace_back("ip");
        if (user.client_name && aliases.contains(lower(trim(*user.client_name)))) {
            user.evasion.emplace_back("alias");
        }
    }
};

}  // namespace

std::vector<EffectiveUser> SqliteStorage::get_effective_users(Id server_id) {
    const auto users =
        database_.read([&](sql::Connection& db) { return effective_users(db, server_id); });
    std::vector<EffectiveUser> list;
    for (const auto& [guid, user] : users) list.push_back(user);
    return list;
}

std::vector<KnownUser> SqliteStorage::get_server_known_users(Id server_id) {
    return database_.read([&](sql::Connection& db) {
        const EffectiveUsers rights = effective_users(db, server_id);
        const BannedIdentifiers banned(db);
        std::map<std::string, KnownUser, std::less<>> known;

        using Seen = std::tuple<std::string, Text, Text, Text, std::string>;
        for (auto& [guid, name, ip, auth, last_seen] : db.all<Seen>(
                 "SELECT client_guid, last_name, last_ip, last_auth, last_seen FROM server_clients "
                 "WHERE server_id = ?",
                 server_id)) {
            KnownUser& user = known[guid];
            user.client_name = name;
            user.ip = ip;
            if (auth != "") user.auth = auth;
            user.last_seen = parse_sql_time(last_seen);
        }
        for (auto& [guid, bits] : db.all<std::tuple<std::string, Bits>>(
                 "SELECT c.guid, p.group_bits FROM pushed_rights p "
                 "JOIN clients c ON c.id = p.client_id WHERE p.server_id = ? AND p.group_bits <> 0",
                 server_id)) {
            KnownUser& user = known[guid];
            user.group_bits = bits;
            user.source = "Server";
        }
        for (const auto& [guid, right] : rights) {
            KnownUser& user = known[guid];
            if (right.group_bits < user.group_bits) continue;
            user.group_bits = right.group_bits;
            user.source = right.source;
            user.player_group_id = right.player_group_id;
        }

        // A player's own record takes precedence over a server's sighting.
        using Record = std::tuple<std::string, Id, std::string, std::string, std::string, Text>;
        for (auto& [guid, id, name, ip, auth, last_visit] : db.all<Record>(
                 "SELECT guid, id, name, ip, auth, last_visit FROM clients WHERE group_bits <> 0 "
                 "OR guid IN (SELECT client_guid FROM server_clients WHERE server_id = ? "
                 "UNION SELECT m.client_guid FROM player_group_members m "
                 "JOIN server_player_groups spg ON spg.player_group_id = m.player_group_id "
                 "WHERE spg.server_id = ?)",
                 server_id, server_id)) {
            KnownUser& user = known[guid];
            user.client_id = id;
            if (!name.empty()) user.client_name = name;
            if (!ip.empty()) user.ip = ip;
            if (!auth.empty()) user.auth = auth;
            if (!user.last_seen && last_visit) user.last_seen = parse_sql_time(*last_visit);
        }

        std::vector<KnownUser> users;
        for (auto& [guid, user] : known) {
            user.client_guid = guid;
            if (user.source.empty()) user.source = "Seen";
            banned.mark(user);
            users.push_back(std::move(user));
        }
        const auto sort_key = [](const KnownUser& user) {
            const bool unflagged = !user.banned && user.evasion.empty();
            return std::tuple(unflagged, ~user.group_bits, user.client_name);
        };
        std::ranges::stable_sort(users, {}, sort_key);
        return users;
    });
}

}  // namespace qv
