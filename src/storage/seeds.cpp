#include "storage/seeds.h"

#include <algorithm>
#include <array>
#include <cstdint>

namespace qv {

namespace {

constexpr auto stock_maps = std::to_array<StockMap>({
    {"ut4_abbey", "7", "0,3,4,7,8"},        {"ut4_abaddon_rc8", "8", "3,4,7,8"},
    {"ut4_algiers", "7", "0,3,4,7,8"},      {"ut4_austria", "7", "0,3,4,7,8"},
    {"ut4_bohemia", "8", "3,4,7,8"},        {"ut4_casa", "7", "0,3,4,7,8"},
    {"ut4_cascade", "7", "0,3,4,7,8"},      {"ut4_docks", "7", "0,3,4,7,8"},
    {"ut4_dressingroom", "3", "0,3,4"},     {"ut4_eagle", "7", "0,3,4,7,8"},
    {"ut4_elgin", "7", "0,3,4,7,8"},        {"ut4_firingrange", "3", "0,3,4"},
    {"ut4_ghosttown", "7", "0,3,4,7,8"},    {"ut4_herring", "7", "0,3,4,7,8"},
    {"ut4_imperial_x13", "7", "0,3,4,7,8"}, {"ut4_jumpents", "9", "9"},
    {"ut4_killroom", "0", "0,3,4"},         {"ut4_kingdom", "7", "0,3,4,7,8"},
    {"ut4_kingpin", "7", "0,3,4,7,8"},      {"ut4_mandolin", "7", "0,3,4,7,8"},
    {"ut4_mykonos_a17", "7", "0,3,4,7,8"},  {"ut4_oildepot", "8", "3,4,7,8"},
    {"ut4_paris", "7", "0,3,4,7,8"},        {"ut4_pipeline_b5", "7", "0,3,4,7,8"},
    {"ut4_prague", "7", "0,3,4,7,8"},       {"ut4_prominence", "7", "0,3,4,7,8"},
    {"ut4_raiders", "8", "3,4,7,8"},        {"ut4_ramelle", "7", "0,3,4,7,8"},
    {"ut4_ricochet", "3", "0,3,4"},         {"ut4_riyadh", "7", "0,3,4,7,8"},
    {"ut4_sanc", "7", "0,3,4,7,8"},         {"ut4_suburbs", "7", "0,3,4,7,8"},
    {"ut4_subway", "7", "0,3,4,7,8"},       {"ut4_swim", "3", "0,3,4"},
    {"ut4_thingley", "7", "0,3,4,7,8"},     {"ut4_tohunga_b8", "7", "0,3,4,7,8"},
    {"ut4_tombs", "7", "0,3,4,7,8"},        {"ut4_turnpike", "7", "0,3,4,7,8"},
    {"ut4_uptown", "7", "0,3,4,7,8"},
});

struct SeedGroup {
    std::int64_t id;
    std::string_view name;
    std::string_view keyword;
    std::int64_t level;
};

constexpr auto groups = std::to_array<SeedGroup>({
    {0, "Guest", "guest", 0},
    {1, "User", "user", 1},
    {2, "Regular", "reg", 2},
    {8, "Moderator", "mod", 20},
    {16, "Admin", "admin", 40},
    {32, "Full Admin", "fulladmin", 60},
    {64, "Senior Admin", "senioradmin", 80},
    {128, "Super Admin", "superadmin", 100},
});

}  // namespace

const StockMap* stock_map(std::string_view name) {
    const auto* map = std::ranges::find(stock_maps, name, &StockMap::name);
    return map == stock_maps.end() ? nullptr : map;
}

void insert_seed_rows(sql::Connection& connection) {
    using enum sql::Existing;
    for (const SeedGroup& group : groups) {
        connection.upsert("`groups`", {{"id", group.id, Keep},
                                       {"name", group.name, Keep},
                                       {"keyword", group.keyword, Keep},
                                       {"level", group.level, Keep}});
    }
    for (const StockMap& map : stock_maps) {
        connection.upsert("map_config_defaults",
                          {{"map_name", map.name, Keep},
                           {"gametype", map.gametype, Keep},
                           {"supported_gametypes", map.supported_gametypes, Keep},
                           {"default_gametype", map.gametype, Keep},
                           {"startmessage", "", Keep},
                           {"custom_commands", "", Keep},
                           {"source", "default_seed", Keep}});
    }
}

}  // namespace qv
