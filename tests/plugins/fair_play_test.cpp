#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "plugins/bot_game.h"

namespace qv {
namespace {

using test::BotGame;
using test::Commands;
using test::GameServer;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using namespace std::chrono_literals;

// Two team mates and an opponent.
struct TeamKills : testing::Test {
    TeamKills() {
        game.join(1, {.name = "Rico", .team = Team::Red});
        game.join(2, {.name = "Ana", .team = Team::Red});
        game.join(3, {.name = "Bob", .team = Team::Red}, 20);
        game.join(4, {.name = "Eve", .team = Team::Blue});
    }
    BotGame game{
        {{.name = "tk", .settings = Json{{"max_team_kills", 3}, {"max_team_damage", 57.0}}}}};
};

TEST_F(TeamKills, get_a_player_kicked_unless_they_are_forgiven) {
    const std::string notice =
        " ^7Rico ^1team killed ^7you! Type ^2!forgive ^7to forgive or stay silent to punish.";
    EXPECT_THAT(kill(game, 1, 4), IsEmpty());
    EXPECT_THAT(kill(game, 1, 2), ElementsAre("tell 2" + notice));
    EXPECT_THAT(kill(game, 1, 3), ElementsAre("tell 3" + notice));
    EXPECT_THAT(game.say(2, "!F please"), ElementsAre("say ^7Ana ^2has forgiven ^7Rico"));
    EXPECT_THAT(kill(game, 1, 2), ElementsAre("tell 2" + notice));
    EXPECT_THAT(game.say(1, "!forgiveinfo"),
                ElementsAre("tell 1 ^7You have ^12 ^7unforgiven TKs. ^31 ^7more before kick."));
    EXPECT_THAT(
        kill(game, 1, 3),
        ElementsAre("tell 3" + notice, "tell 1 ^1You have been kicked for 3 unforgiven team kills",
                    "clientkick 1"));

    // The slot's next occupant starts with no team kills.
    game.join(1, {.name = "New", .team = Team::Red});
    EXPECT_THAT(game.say(1, "!fi"), ElementsAre(HasSubstr("You have ^10 ^7unforgiven")));
    EXPECT_THAT(kill(game, 1, 2), Not(Contains("clientkick 1")));
}

TEST_F(TeamKills, are_forgiven_listed_and_cleared_by_command) {
    EXPECT_THAT(game.say(2, "!fp"), ElementsAre("tell 2 ^7No one has team killed you"));
    EXPECT_THAT(game.say(2, "!fl"), ElementsAre("tell 2 ^7No team kills recorded against you"));
    kill(game, 1, 2);
    kill(game, 3, 2);
    struct Case {
        int slot;
        const char* line;
        Commands commands;
    };
    const Case cases[] = {
        {2,
         "!forgivelist",
         {"tell 2 ^3Unforgiven TKs against you:", "tell 2   ^71. ^1Rico", "tell 2   ^72. ^1Bob"}},
        {2, "!forgiveprev", {"tell 2 ^7Last TK: ^3Bob ^7(^1not forgiven^7)"}},
        {2, "!forgive", {"say ^7Ana ^2has forgiven ^7Bob"}},
        {2, "!fp", {"tell 2 ^7Last TK: ^3Bob ^7(^2forgiven^7)"}},
        {2, "!forgiveall", {"say ^7Ana ^2has forgiven all team kills ^7(1 forgiven)"}},
        {2, "!fa", {"tell 2 ^7Nothing to forgive"}},
        {2, "!f", {"tell 2 ^7No one to forgive"}},
        {2, "!fl", {"tell 2 ^7No unforgiven team kills against you"}},
        {2, "@forgive", {}},
        {2, "! forgive", {}},
        {2, "!fc rico", {"tell 2 ^7You do not have permission to use this command"}},
        {3, "!fc ", {"tell 3 Usage: !forgiveclear <player>"}},
        {3, "!fc zoe", {"tell 3 ^7No player found matching ^3zoe"}},
        {3, "!fc o", {"tell 3 ^7Multiple matches for ^3o^7. Be more specific."}},
        {3, "!forgiveclear ric", {"say ^7TK records cleared for ^2Rico"}},
        {2, "!fp", {"tell 2 ^7Last TK: ^3Bob ^7(^2forgiven^7)"}},
    };
    for (const Case& c : cases) EXPECT_EQ(game.say(c.slot, c.line), c.commands) << c.line;
}

TEST_F(TeamKills, are_cleared_at_a_round_start_and_a_map_change) {
    for (const auto start : test::game_starts) {
        kill(game, 1, 2);
        game.play(start);
        EXPECT_THAT(game.say(2, "!fp"), ElementsAre("tell 2 ^7No one has team killed you"));
    }
}

TEST_F(TeamKills, still_count_after_the_victims_slot_is_reused) {
    kill(game, 1, 2);
    kill(game, 1, 2);
    game.leave(2);
    game.join(2, {.name = "New", .team = Team::Red});
    EXPECT_THAT(game.say(2, "!forgive"), ElementsAre("tell 2 ^7No one to forgive"));
    EXPECT_THAT(kill(game, 1, 2), Contains("clientkick 1"));
}

TEST_F(TeamKills, team_damage_also_causes_a_kick) {
    const auto hit = [&](int victim) {
        return game.play([&](GameServer& server) { server.hit(1, victim); });
    };
    EXPECT_THAT(hit(2), IsEmpty());
    EXPECT_THAT(hit(4), IsEmpty());
    game.pass(5min);  // the damage then starts from 0 again
    EXPECT_THAT(hit(2), IsEmpty());
    game.pass(4min);
    EXPECT_THAT(hit(4), IsEmpty());
    EXPECT_THAT(hit(3), IsEmpty());
    EXPECT_THAT(hit(2), ElementsAre("tell 1 ^1You have been kicked for excessive team damage",
                                    "clientkick 1"));
}

TEST_F(TeamKills, add_no_damage_to_that_of_their_hits) {
    for (const int victim : {2, 3}) {
        const Commands commands = game.play([&](GameServer& server) {
            server.hit(1, victim);
            server.kill(1, victim);
        });
        EXPECT_THAT(commands, ElementsAre(HasSubstr("team killed")));
    }
}

TEST(TeamKillLimits, of_0_kick_nobody) {
    BotGame game{{{.name = "tk", .settings = Json{{"max_team_kills", 0}, {"max_team_damage", 0}}}}};
    game.join(1, {.name = "Rico", .team = Team::Red});
    game.join(2, {.name = "Ana", .team = Team::Red});
    EXPECT_THAT(game.play([](GameServer& server) { server.hit(1, 2); }), IsEmpty());
    EXPECT_THAT(kill(game, 1, 2), ElementsAre(HasSubstr("team killed")));
    EXPECT_THAT(game.say(1, "!fi"), ElementsAre("tell 1 ^7You have ^11 ^7unforgiven TKs."));
}

// Spawn kills

struct SpawnKills : testing::Test {
    static BotGame game_with(const char* action) {
        return BotGame{
            {{.name = "spawnkill", .settings = Json{{"action", action}, {"max_spawnkills", 2}}}}};
    }
    static Commands kill_after(BotGame& game, std::chrono::seconds delay) {
        game.play([](GameServer& server) { server.spawn(2); });
        game.pass(delay);
        return kill(game, 1, 2);
    }
};

TEST_F(SpawnKills, are_punished_from_the_limit_on) {
    struct Case {
        const char* action;
        Commands commands;
        std::vector<std::string> penalties;
    };
    const Case cases[] = {
        {"warn", {"tell 1 ^1WARNING: ^7Stop spawn killing!"}, {}},
        {"Kick", {"tell 1 ^1WARNING: ^7Stop spawn killing!"}, {}},
        {"kick", {"clientkick 1", "say ^2Rico ^7was kicked for spawn killing"}, {}},
        {"tempban", {"clientkick 1"}, {"TempBan by spawnkill: Spawn killing"}},
    };
    for (const Case& c : cases) {
        BotGame game = game_with(c.action);
        game.join(1, {.name = "Rico", .team = Team::Red});
        game.join(2, {.name = "Ana", .team = Team::Blue});
        EXPECT_THAT(kill(game, 1, 2), IsEmpty());
        EXPECT_THAT(kill_after(game, 4s), IsEmpty());
        EXPECT_THAT(kill_after(game, 3s), ElementsAre("tell 1 ^3Please avoid spawn killing"));
        EXPECT_EQ(kill_after(game, 0s), c.commands) << c.action;
        EXPECT_EQ(game.penalties("Rico"), c.penalties) << c.action;
        const bool is_banned = !c.penalties.empty();
        EXPECT_EQ(game.join(5, "Rico").size(), is_banned ? 2u : 0u) << c.action;
    }
}

TEST_F(SpawnKills, are_cleared_at_a_round_start_and_a_map_change) {
    BotGame game = game_with("kick");
    game.join(1, {.name = "Rico", .team = Team::Red});
    game.join(2, {.name = "Ana", .team = Team::Blue});
    for (const auto start : test::game_starts) {
        EXPECT_THAT(kill_after(game, 0s), ElementsAre("tell 1 ^3Please avoid spawn killing"));
        game.play(start);
    }
    EXPECT_THAT(kill_after(game, 0s), ElementsAre("tell 1 ^3Please avoid spawn killing"));
}

}  // namespace
}  // namespace qv
