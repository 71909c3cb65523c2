#include "parsers/urbanterror/replies.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace qv {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;

TEST(StatusReply, parses_rows_with_unusual_names) {
    const auto players = read_status(
        "map: ut4_casa\r\n"
        "num score ping name            lastmsg address               qport rate\r\n"
        "--- ----- ---- --------------- ------- --------------------- ----- -----\r\n"
        "  3    -2   48 Rico 7 the 2nd^7      0 10.0.0.5:27960        1234 25000\r\n"
        " 12     0  999 bot^7                50 bot                      0 16384\r\n"
        "1000     0   48 nobody^7              0 10.0.0.6:27960        1234 25000\n"
        "  4 99999999999 1 ^7 0 1.2.3.4:1 1 1");
    ASSERT_EQ(players.size(), 3u);
    EXPECT_EQ(players[0].slot, "3");
    EXPECT_EQ(players[0].score, -2);
    EXPECT_EQ(players[0].ping, 48u);
    EXPECT_EQ(players[0].name, "Rico 7 the 2nd^7");
    EXPECT_EQ(players[0].address, "10.0.0.5:27960");
    EXPECT_EQ(players[1].address, "bot");
    EXPECT_EQ(players[2].score, 0);
}

TEST(StatusReply, includes_players_who_are_still_loading) {
    const auto players = read_status("  3     0 CNCT Rico^7     50 10.0.0.5:27960  1234 25000");
    ASSERT_EQ(players.size(), 1u);
    EXPECT_EQ(players[0].ip(), "10.0.0.5");
}

TEST(PlayerInfoReply, ignores_identity_keys_that_the_player_appended) {
    const PlayerInfo player = read_player_info("3",
                                               "userinfo\n--------\n"
                                               "ip                  10.0.0.5:27960\n"
                                               "n                   Forged\n"
                                               "name                New  Name \n"
                                               "cl_guid             ABC\n"
                                               "ip                  10.9.9.9\n"
                                               "cl_guid OWNER\n"
                                               "team blue\nt 1\nauthl\ngear GLAORWA\n");
    EXPECT_EQ(player.cid, "3");
    EXPECT_EQ(player.ip, "10.0.0.5");
    EXPECT_EQ(player.name, "NewName");
    EXPECT_EQ(player.guid, "ABC");
    EXPECT_EQ(player.team, "blue");
    EXPECT_EQ(player.authl, "");
    EXPECT_EQ(player.gear, "GLAORWA");
    EXPECT_EQ(read_player_info("3", "ip bot").ip, "bot");
}

TEST(PlayerInfoReply, has_no_name_when_the_key_is_repeated) {
    for (const char* reply : {"name  A\nname B", "Name A\nname B", "name  A\nname \n"}) {
        const PlayerInfo player = read_player_info("3", reply);
        EXPECT_TRUE(player.is_name_ambiguous) << reply;
        EXPECT_EQ(player.name, "") << reply;
    }
}

TEST(PlayersReply, gives_the_teams) {
    const auto teams = read_player_teams(
        "Map: ut4_casa TEAM:RED\nPlayers: 3\n"
        "2:Rico TEAM:BLUE TEAM:RED KILLS:3\n 10:Ana: x TEAM: BLUE\n3:Bo\n4:Cy TEAM:");
    ASSERT_EQ(teams.size(), 3u);
    EXPECT_EQ(teams[0].slot, "2");
    EXPECT_EQ(teams[0].team, Team::Red);
    EXPECT_EQ(teams[1].slot, "10");
    EXPECT_EQ(teams[1].team, Team::Blue);
    EXPECT_EQ(teams[2].team, Team::Unknown);
}

TEST(ServerInfoReply, gives_names_and_values) {
    EXPECT_THAT(read_server_info("Server info settings:\n"
                                 "sv_hostname         My  server \r\n"
                                 "\ng_nextmap\nmapname a\nmapname ut4_casa"),
                ElementsAre(Pair("mapname", "ut4_casa"), Pair("sv_hostname", "My  server")));
}

TEST(MapFilesReply, gives_map_names) {
    EXPECT_THAT(read_map_names("maps/ut4_turnpike.bsp\r\nut4_casa.bsp \nmaps/x.bsp.bsp\n.bsp\n"
                               "maps/UP.BSP\n5 files listed"),
                ElementsAre("ut4_turnpike", "ut4_casa", "x"));
    EXPECT_THAT(read_map_names(""), IsEmpty());
}

}  // namespace
}  // namespace qv
