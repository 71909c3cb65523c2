#include "storage/queries.h"

namespace qv {

using sql::columns_of;
using sql::select;

std::vector<Penalty> Storage::get_penalties(Id client_id, std::optional<PenaltyType> type) {
    if (!type) {
        return database_.all<Penalty>(
            select<Penalty>("WHERE client_id = ? ORDER BY time_add DESC, id DESC"), client_id);
    }
    return database_.all<Penalty>(
        select<Penalty>("WHERE client_id = ? AND type = ? ORDER BY time_add DESC, id DESC"),
        client_id, *type);
}

std::optional<Penalty> Storage::get_last_penalty(Id client_id, PenaltyType type) {
    return database_.one<Penalty>(
        select<Penalty>("WHERE client_id = ? AND type = ? ORDER BY time_add DESC, id DESC LIMIT 1"),
        client_id, type);
}

std::vector<Penalty> Storage::get_last_bans(std::uint32_t limit) {
    // The "+" keeps SQLite from choosing the index on `type` and sorting every ban.
    return database_.all<Penalty>(
        select<Penalty>(
            "WHERE +type IN ('Ban', 'TempBan') ORDER BY time_add DESC, id DESC LIMIT ?"),
        limit);
}

std::vector<Penalty> Storage::get_penalties_by_server(Id server_id, std::uint32_t limit) {
    return database_.all<Penalty>(
        select<Penalty>("WHERE server_id = ? AND type IN ('Ban', 'TempBan') "
                        "ORDER BY time_add DESC, id DESC LIMIT ?"),
        server_id, limit);
}

std::int64_t Storage::count_penalties(Id client_id, PenaltyType type) {
    return database_
        .one<std::int64_t>(
            "SELECT COUNT(*) FROM penalties WHERE client_id = ? AND type = ? AND inactive = 0",
            client_id, type)
        .value_or(0);
}

Storage::Id Storage::save_penalty(const Penalty& penalty) {
    sql::Columns columns = columns_of(penalty, {"id", "server_id"});
    columns.push_back(server_reference(penalty.server_id));
    return database_.insert("penalties", columns);
}

void Storage::disable_penalties(Id client_id, PenaltyType type) {
    disable_all_penalties_of_type(client_id, type);
}

bool Storage::disable_last_penalty(Id client_id, PenaltyType type) {
    // The subquery is wrapped in a derived table because MySQL cannot read the table being written.
    return database_.execute(
               "UPDATE penalties SET inactive = 1 WHERE id = (SELECT id FROM (SELECT id FROM "
               "penalties WHERE client_id = ? AND type = ? AND inactive = 0 "
               "ORDER BY time_add DESC, id DESC LIMIT 1) AS newest)",
               client_id, type) > 0;
}

std::uint64_t Storage::disable_all_penalties_of_type(Id client_id, PenaltyType type) {
    return database_.execute(
        "UPDATE penalties SET inactive = 1 WHERE client_id = ? AND type = ? AND inactive = 0",
        client_id, type);
}

}  // namespace qv
