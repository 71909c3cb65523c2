#include <gmock/gmock.h>

#include "every_store.h"
#include "model/dashboard.h"
#include "storage/dsn.h"
#include "storage/mysql/connection.h"
#include "storage/sqlite/connection.h"

namespace qv {

using testing::IsEmpty;
using testing::SizeIs;

namespace {

// The tables of skill statistics have no writer among the store's operations.
void fill(const std::string& dsn, const std::vector<std::string>& statements) {
    const DsnComponents components = parse_dsn(dsn);
    std::unique_ptr<sql::Connection> connection;
    if (components.protocol == StorageProtocol::Mysql) {
        connection = std::make_unique<sql::MysqlConnection>(components);
    } else {
        connection = std::make_unique<sql::SqliteConnection>(components.database);
    }
    for (const std::string& statement : statements) connection->run_once(statement);
}

}  // namespace

TEST_P(EveryStore, counts_players_and_active_penalties) {
    const auto id = add_player("anna");
    add_player("bert");
    Penalty penalty;
    penalty.client_id = id;
    for (const auto type : {PenaltyType::Ban, PenaltyType::TempBan, PenaltyType::TempBan,
                            PenaltyType::Warning, PenaltyType::Mute}) {
        penalty.penalty_type = type;
        store->save_penalty(penalty);
    }
    store->disable_last_penalty(id, PenaltyType::Ban);
    const DashboardSummary summary = store->get_dashboard_summary();
    EXPECT_EQ(summary.total_clients, 2u);
    EXPECT_EQ(summary.total_warnings, 1u);
    EXPECT_EQ(summary.total_tempbans, 2u);
    EXPECT_EQ(summary.total_bans, 0u);
}

TEST_P(EveryStore, ranks_players_by_skill) {
    EXPECT_THAT(store->get_xlr_leaderboard(9, 0), IsEmpty());
    if (GetParam() == Kind::SqliteMemory) GTEST_SKIP() << "no second connection can write to it";
    const auto anna = add_player("anna");
    const auto bert = add_player("bert");
    const auto carl = add_player("carl");
    fill(dsn, {fmt::format("INSERT INTO xlr_playerstats (client_id, kills, deaths, ratio, skill, "
                           "rounds, winstreak) VALUES ({}, 10, 20, 0.5, 900.25, 3, 7), "
                           "({}, 11, 1, 11, 1200, 1, 0), ({}, 9, 0, 9, 5000, 1, 0)",
                           anna, bert, carl),
               fmt::format("INSERT INTO xlr_weaponstats (client_id, name, kills) VALUES "
                           "({0}, 'knife', 1), ({0}, 'lr300', 2)",
                           anna),
               "INSERT INTO xlr_weaponusage (name, kills, deaths) VALUES ('deagle', 5, 6)",
               "INSERT INTO xlr_mapstats (name, kills, rounds) VALUES ('ut4_casa', 1, 1), "
               "('ut4_abbey', 2, 5)"});

    const auto board = store->get_xlr_leaderboard(9, 0);
    ASSERT_THAT(board, SizeIs(2));
    const bool whole = store->protocol() == StorageProtocol::Sqlite;
    EXPECT_EQ(board[0]["name"], "bert");
    EXPECT_EQ(board[1].dump(),
              whole ? fmt::format(R"({{"assists":0,"client_id":{},"curstreak":0,"deaths":20,)"
                                  R"("kills":10,"losestreak":0,"name":"anna","ratio":0.5,)"
                                  R"("rounds":3,"skill":900.25,"suicides":0,"teamdeaths":0,)"
                                  R"("teamkills":0,"winstreak":7}})",
                                  anna)
                    : fmt::format(R"({{"client_id":{},"deaths":20,"kills":10,"name":"anna",)"
                                  R"("ratio":0.5,"rounds":3,"skill":900.25}})",
                                  anna));
    EXPECT_EQ(found(store->get_xlr_player_stats(carl))["kills"], 9);
    EXPECT_THAT(found(store->get_xlr_player_stats(carl)), SizeIs(whole ? 11 : 6));
    EXPECT_FALSE(store->get_xlr_player_stats(4711));
    EXPECT_EQ(store->get_xlr_weapon_stats(anna).at(0).dump(),
              R"({"deaths":0,"kills":2,"name":"lr300"})");
    EXPECT_EQ(store->get_xlr_weapon_stats({}).at(0)["name"], "deagle");
    EXPECT_EQ(store->get_xlr_map_stats().at(0).dump(),
              whole ? R"({"kills":2,"name":"ut4_abbey","rounds":5,"suicides":0})"
                    : R"({"kills":2,"name":"ut4_abbey","rounds":5})");
}

}  // namespace qv
