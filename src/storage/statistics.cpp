#include <array>
#include <span>

#include "base/log.h"
#include "model/dashboard.h"
#include "record/json.h"
#include "storage/queries.h"

namespace qv {

namespace {

struct WeaponStatistics {
    std::string name;
    std::int64_t kills = 0;
    std::int64_t deaths = 0;

    QV_RECORD(WeaponStatistics,
              QV_FIELD(name),
              QV_FIELD(kills),
              QV_FIELD(deaths));
};

struct MapStatistics {
    std::string name;
    std::int64_t kills = 0;
    std::int64_t rounds = 0;
    std::int64_t suicides = 0;

    QV_RECORD(MapStatistics,
              QV_FIELD(name),
              QV_FIELD(kills),
              QV_FIELD(rounds),
              QV_FIELD(suicides));
};

struct PlayerStatistics {
    std::int64_t client_id = 0;
    std::string name;
    std::int64_t kills = 0;
    std::int64_t deaths = 0;
    std::int64_t teamkills = 0;
    std::int64_t teamdeaths = 0;
    std::int64_t suicides = 0;
    double ratio = 0;
    double skill = 0;
    std::int64_t assists = 0;
    std::int64_t rounds = 0;
    std::int64_t curstreak = 0;
    std::int64_t winstreak = 0;
    std::int64_t losestreak = 0;

    QV_RECORD(PlayerStatistics,
              QV_FIELD(client_id),
              QV_FIELD(name),
              QV_FIELD(kills),
              QV_FIELD(deaths),
              QV_FIELD(teamkills),
              QV_FIELD(teamdeaths),
              QV_FIELD(suicides),
              QV_FIELD(ratio),
              QV_FIELD(skill),
              QV_FIELD(assists),
              QV_FIELD(rounds),
              QV_FIELD(curstreak),
              QV_FIELD(winstreak),
              QV_FIELD(losestreak));
};

constexpr std::string_view select_players =
    "SELECT s.client_id, c.name, s.kills, s.deaths, s.teamkills, s.teamdeaths, s.suicides, "
    "s.ratio, s.skill, s.assists, s.rounds, s.curstreak, s.winstreak, s.losestreak "
    "FROM xlr_playerstats s JOIN clients c ON c.id = s.client_id ";

constexpr std::array streaks{"curstreak", "winstreak", "losestreak"};
// The MySQL store leaves these keys out of its rows.
constexpr std::array details{"teamkills", "teamdeaths", "suicides", "assists"};

void erase_keys(Json& row, std::span<const char* const> keys) {
    for (const char* key : keys) row.erase(key);
}

// The rows as Json. A failed query gives an empty list, so that statistics never break a page.
template <class T>
std::vector<Json> values(auto&& read) {
    std::vector<Json> values;
    try {
        for (const T& row : read()) values.push_back(record::to_value(row));
    } catch (const StorageError& error) {
        log::warn("Statistics cannot be read", {{"error", error.what()}});
    }
    return values;
}

}  // namespace

std::vector<Json> Storage::get_xlr_leaderboard(std::uint32_t limit, std::uint32_t offset) {
    auto rows = values<PlayerStatistics>([&] {
        return database_.all<PlayerStatistics>(
            fmt::format("{}WHERE s.kills >= 10 ORDER BY s.skill DESC, s.id LIMIT ? OFFSET ?",
                        select_players),
            limit, offset);
    });
    if (protocol() == StorageProtocol::Mysql) {
        for (Json& row : rows) {
            erase_keys(row, details);
            erase_keys(row, streaks);
        }
    }
    return rows;
}

std::optional<Json> Storage::get_xlr_player_stats(Id client_id) {
    const auto stored = database_.one<PlayerStatistics>(
        fmt::format("{}WHERE s.client_id = ?", select_players), client_id);
    if (!stored) return std::nullopt;
    Json row = record::to_value(*stored);
    erase_keys(row, streaks);
    if (protocol() == StorageProtocol::Mysql) {
        erase_keys(row, details);
        row.erase("rounds");
    }
    return row;
}

std::vector<Json> Storage::get_xlr_weapon_stats(std::optional<Id> client_id) {
    return values<WeaponStatistics>([&] {
        if (!client_id) {
            return database_.all<WeaponStatistics>(
                "SELECT name, kills, deaths FROM xlr_weaponusage ORDER BY kills DESC, id LIMIT 50");
        }
        return database_.all<WeaponStatistics>(
            "SELECT name, kills, deaths FROM xlr_weaponstats WHERE client_id = ? "
            "ORDER BY kills DESC, id",
            *client_id);
    });
}

std::vector<Json> Storage::get_xlr_map_stats() {
    auto rows = values<MapStatistics>([&] {
        return database_.all<MapStatistics>(
            "SELECT name, kills, rounds, suicides FROM xlr_mapstats "
            "ORDER BY rounds DESC, id LIMIT 50");
    });
    if (protocol() == StorageProtocol::Mysql) {
        for (Json& row : rows) row.erase("suicides");
    }
    return rows;
}

DashboardSummary Storage::get_dashboard_summary() {
    return database_
        .one<DashboardSummary>(
            "SELECT (SELECT COUNT(*) FROM clients), "
            "(SELECT COUNT(*) FROM penalties WHERE type = 'Warning' AND inactive = 0), "
            "(SELECT COUNT(*) FROM penalties WHERE type = 'TempBan' AND inactive = 0), "
            "(SELECT COUNT(*) FROM penalties WHERE type = 'Ban' AND inactive = 0)")
        .value_or(DashboardSummary{});
}

}  // namespace qv
