#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/error.h"
#include "parsers/urbanterror/urban_terror_parser.h"
#include "support/game_server.h"

namespace qv {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;

// The adapter against a simulated game server.
struct GameActions : testing::Test {
    test::GameServer server;
    RconClient rcon = server.unpaced_client();
    EventRegistry events;
    UrbanTerrorParser game{rcon, events};
};

TEST_F(GameActions, send_the_expected_commands) {
    game.say("hi \"all\"; quit");
    game.message("2", "hi there");
    game.kick("7", "too loud");
    game.ban("7", "cheats");
    game.temp_ban("7", "team kills", 30);
    game.unban("Player1");
    game.set_cvar("g_gravity", "700");
    game.get_cvar("g_gametype");
    EXPECT_THAT(
        server.commands(),
        ElementsAre("say hi \"all\"; quit", "tell 2 hi there", "clientkick 7", "banclient 7",
                    "clientkick 7", "unbanuser Player1", "set g_gravity \"700\"", "g_gametype"));
    EXPECT_EQ(server.cvar("g_gravity"), "700");
}

TEST_F(GameActions, flatten_line_breaks_and_do_not_expand_placeholders_in_texts) {
    game.message("2", "one\ntwo %(cid)s\r\tthree");
    game.set_cvar("g_motd", "%(name)s");
    EXPECT_THAT(server.commands(),
                ElementsAre("tell 2 one two %(cid)s  three", "set g_motd \"%(name)s\""));
}

TEST_F(GameActions, reject_invalid_slots_variables_and_command_names) {
    for (const char* cid : {"", "3; quit", "-1", "+3", "1000", "3\n", "Rico"}) {
        EXPECT_THROW(game.kick(cid, ""), Error) << cid;
        EXPECT_THROW(game.message(cid, "hi"), Error) << cid;
        EXPECT_THROW(game.dumpuser(cid), Error) << cid;
    }
    for (const char* name : {"", "g_gravity 1", "a;b", "quit", "QUIT", "map_restart", "cyclemap"}) {
        EXPECT_THROW(game.get_cvar(name), Error) << name;
    }
    EXPECT_THROW(game.set_cvar("a\" b", "1"), Error);
    EXPECT_THAT(server.commands(), IsEmpty());
}

TEST_F(GameActions, read_map_and_players) {
    server.join(0, {.name = "Ana"});
    server.join(11, {.name = "Rico the Great", .auth = "rico", .armband = "255 0 0"});
    EXPECT_EQ(game.get_map(), "ut4_casa");
    EXPECT_THAT(game.get_player_list(), ElementsAre("0", "11"));
    const PlayerInfo rico = game.dumpuser("11");
    EXPECT_EQ(rico.name, "RicotheGreat");
    EXPECT_EQ(rico.authl, "rico");
    EXPECT_EQ(rico.ip, "10.0.0.12");
    EXPECT_EQ(rico.cg_rgb, "255 0 0");
}

TEST_F(GameActions, treat_silence_as_no_error) {
    server.ignore();
    EXPECT_NO_THROW(game.kick("7", ""));
    EXPECT_EQ(game.get_map(), "");
    EXPECT_EQ(game.get_cvar("g_gametype"), "");
    EXPECT_THAT(game.get_player_list(), IsEmpty());
    EXPECT_EQ(game.dumpuser("7").guid, "");
}

TEST_F(GameActions, quote_texts_that_the_server_would_cut_at_a_comment) {
    game.say("see \"https://example.org\"");
    game.message("2", "a /* b");
    rcon.send("say unquoted https://example.org");
    EXPECT_THAT(server.shown_messages(),
                ElementsAre("see 'https://example.org'", "a /* b", "unquoted https:"));
}

}  // namespace
}  // namespace qv
