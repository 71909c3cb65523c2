#include "base/text.h"
#include "model/alias.h"
#include "model/group.h"
#include "model/level.h"
#include "storage/queries.h"

namespace qv {

using sql::columns_of;
using sql::select;

namespace {

// An unknown name keeps the stored one.
sql::Column name_column(const Client& client) {
    return {"name", client.name, sql::Existing::Replace, "COALESCE(NULLIF(?, ''), name)"};
}

std::string without_colors(std::string_view column) {
    std::string plain(column);
    for (char color = '0'; color <= '9'; ++color) {
        plain = fmt::format("REPLACE({}, '^{}', '')", plain, color);
    }
    return plain;
}

// Matches names ignoring colour codes: "rico" finds "^1Ri^7co". Binds the pattern twice.
std::string name_like(std::string_view column) {
    return fmt::format("(LOWER({}) LIKE LOWER(?) OR LOWER({}) LIKE LOWER(?))", column,
                       without_colors(column));
}

// The shortest names first, so that the limit never cuts off a player with exactly that name.
std::string shortest_50() {
    return fmt::format("ORDER BY LENGTH({}), id LIMIT 50", without_colors("name"));
}

// The smallest group bits that give at least this level; nullopt if there are none.
std::optional<std::uint64_t> lowest_bits(std::uint32_t level) {
    if (level == 0) return 0;
    const std::uint64_t bits = bits_of_level(level);
    for (const std::uint64_t candidate : {bits, bits << 1}) {
        if (candidate != 0 && level_of_bits(candidate) >= level) return candidate;
    }
    return std::nullopt;
}

}  // namespace

std::optional<Client> Storage::get_client(Id id) {
    return database_.one<Client>(select<Client>("WHERE id = ?"), id);
}

std::optional<Client> Storage::get_client_by_guid(std::string_view guid) {
    return database_.one<Client>(select<Client>("WHERE guid = ?"), guid);
}

std::vector<Client> Storage::find_clients(std::string_view query) {
    const std::string pattern = like_pattern(query);
    return database_.all<Client>(
        select<Client>(fmt::format("WHERE {} OR LOWER(guid) LIKE LOWER(?) {}", name_like("name"),
                                   shortest_50())),
        pattern, pattern, pattern);
}

std::vector<Client> Storage::find_clients_by_name_or_whole_guid(std::string_view query) {
    const std::string pattern = like_pattern(query);
    return database_.all<Client>(select<Client>(fmt::format("WHERE {} OR LOWER(guid) = LOWER(?) {}",
                                                            name_like("name"), shortest_50())),
                                 pattern, pattern, query);
}

std::vector<Client> Storage::find_clients_by_alias(std::string_view query) {
    const std::string pattern = like_pattern(query);
    // "+" keeps SQLite from reading the whole table by an index, which takes twice as long.
    return database_.all<Client>(
        select<Client>(fmt::format(
            "JOIN (SELECT client_id, MIN(LENGTH({})) AS length FROM aliases WHERE {} "
            "GROUP BY +client_id) AS matches ON client_id = id ORDER BY length, id LIMIT 50",
            without_colors("alias"), name_like("alias"))),
        pattern, pattern);
}

Page<Client> Storage::list_clients(std::uint32_t limit, std::uint32_t offset,
                                   std::optional<std::string_view> search, std::string_view sort_by,
                                   std::string_view order) {
    // `last_visit` is written when a visit ends, and `time_add` when the first one begins.
    std::string_view key = "COALESCE(last_visit, time_add)";
    for (const std::string_view column : {"id", "name", "time_add"}) {
        if (sort_by == column) key = column;
    }
    const std::string_view direction = equal_ignoring_ascii_case(order, "asc") ? "ASC" : "DESC";
    std::string matches;
    std::vector<sql::Value> values;
    if (search && !search->empty()) {
        matches = fmt::format("WHERE {} OR LOWER(guid) LIKE LOWER(?) OR LOWER(ip) LIKE LOWER(?) ",
                              name_like("name"));
        values.assign(4, like_pattern(*search));
    }

    return database_.read([&](sql::Connection& db) {
        Page<Client> page;
        page.total = db.rows<std::int64_t>("SELECT COUNT(*) FROM clients " + matches, values)[0];
        values.emplace_back(limit);
        values.emplace_back(offset);
        page.rows =
            db.rows<Client>(select<Client>(fmt::format("{}ORDER BY {} {}, id {} LIMIT ? OFFSET ?",
                                                       matches, key, direction, direction)),
                            values);
        return page;
    });
}

std::int64_t Storage::get_client_count_by_level(std::uint32_t level) {
    const auto bits = lowest_bits(level);
    if (!bits) return 0;
    // The highest bit makes the stored number negative.
    return database_
        .one<std::int64_t>("SELECT COUNT(*) FROM clients WHERE group_bits >= ? OR group_bits < 0",
                           *bits)
        .value_or(0);
}

Storage::Id Storage::save_client(const Client& client) {
    const Time at = now();
    if (client.id <= 0) {
        sql::Columns columns = columns_of(client, {"id", "time_add", "time_edit"});
        columns.push_back({"time_add", at});
        columns.push_back({"time_edit", at});
        return database_.insert("clients", columns);
    }
    sql::Columns columns = columns_of(client, {"id", "guid", "name", "time_add", "time_edit"});
    columns.push_back(name_column(client));
    columns.push_back({"time_edit", at});
    database_.update("clients", columns, client.id);
    return client.id;
}

void Storage::save_client_sighting(const Client& client) {
    using enum sql::Existing;
    database_.update("clients",
                     {name_column(client),
                      {"ip", client.ip, Replace, "COALESCE(?, ip)"},
                      {"auth", client.auth, Replace, "COALESCE(NULLIF(?, ''), auth)"},
                      {"last_visit", client.last_visit, Replace, "COALESCE(?, last_visit)"},
                      {"time_edit", now()}},
                     client.id);
}

void Storage::set_client_group_bits(Id client_id, std::uint64_t group_bits) {
    database_.update("clients", {{"group_bits", group_bits}, {"time_edit", now()}}, client_id);
}

void Storage::set_client_greeting(Id client_id, std::string_view greeting) {
    database_.update("clients", {{"greeting", greeting}, {"time_edit", now()}}, client_id);
}

bool Storage::claim_ownership(Id client_id) {
    const std::uint64_t owner = bits_of_level(level::owner);
    // The subquery is wrapped in a derived table because MySQL cannot read the table being written.
    return database_.execute(
               "UPDATE clients SET group_bits = ?, time_edit = ? WHERE id = ? AND NOT EXISTS "
               "(SELECT 1 FROM (SELECT id FROM clients WHERE group_bits >= ? OR group_bits < 0 "
               "LIMIT 1) AS owner)",
               owner, now(), client_id, owner) > 0;
}

void Storage::save_alias(Id client_id, std::string_view alias) {
    const Time at = now();
    database_.transaction([&](sql::Connection& db) {
        const auto known = db.execute(
            "UPDATE aliases SET num_used = num_used + 1, time_edit = ? WHERE client_id = ? AND "
            "alias = ?",
            at, client_id, alias);
        if (known > 0) return;
        db.insert("aliases", {{"client_id", client_id},
                              {"alias", alias},
                              {"num_used", 1},
                              {"time_add", at},
                              {"time_edit", at}});
    });
}

std::vector<Alias> Storage::get_aliases(Id client_id) {
    return database_.all<Alias>(select<Alias>("WHERE client_id = ? ORDER BY num_used DESC, id"),
                                client_id);
}

std::vector<Group> Storage::get_groups() {
    return database_.all<Group>(select<Group>("ORDER BY level, id"));
}

std::optional<Group> Storage::get_group(Id id) {
    return database_.one<Group>(select<Group>("WHERE id = ?"), id);
}

}  // namespace qv
