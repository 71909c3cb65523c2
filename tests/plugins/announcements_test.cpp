#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "model/level.h"
#include "plugins/bot_game.h"

// Plugins that make announcements or answer queries.
namespace qv {
namespace {

using test::BotGame;
using test::Commands;
using test::FlagAction;
using test::GameServer;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::MatchesRegex;

TEST(Welcome, greets_new_and_returning_players_once) {
    BotGame game{{{.name = "welcome"}}};
    // Many clients connect twice.
    EXPECT_THAT(game.play([](GameServer& server) {
        server.write_log("ClientConnect: 3");
        server.write_log(R"(ClientUserinfo: 3 \ip\10.0.0.4:27960\name\Rico\cl_guid\GUID-Rico)");
        server.write_log("ClientDisconnect: 3");
    }),
                IsEmpty());
    EXPECT_THAT(game.join(3, "Rico"),
                ElementsAre("tell 3 ^7Welcome to the server, ^2Rico^7! Type ^3!help^7 for "
                            "commands."));
    EXPECT_THAT(game.play([](GameServer& server) { server.change_map("ut4_abbey"); }), IsEmpty());
    game.leave(3);
    EXPECT_THAT(game.join(4, "Rico"),
                ElementsAre(MatchesRegex("tell 4 \\^7Welcome back, \\^2Rico\\^7! You were last "
                                         "seen \\^3[0-9]{4}-[0-9]{2}-[0-9]{2} "
                                         "[0-9]{2}:[0-9]{2}\\^7\\.")));
}

TEST(Welcome, announces_a_player_with_his_own_greeting) {
    BotGame game{{{.name = "welcome"}}};
    game.join(3, "Rico");
    struct Case {
        const char* line;
        const char* answer;
    };
    const Case cases[] = {
        {"!greeting",
         "^7You have no custom greeting set. Use ^3!setgreeting <message> ^7to set one."},
        {"!setgreeting",
         "Usage: !setgreeting <message> — Use $name for your name. Use 'none' to clear."},
        {"!SetGreeting  Make way for $name! ", "^7Greeting set to: ^3Make way for $name!"},
        {"!greeting", "^7Your greeting: ^3Make way for $name!"},
    };
    for (const Case& c : cases) {
        EXPECT_THAT(game.say(3, c.line), ElementsAre(std::string("tell 3 ") + c.answer));
    }
    game.leave(3);
    EXPECT_THAT(game.join(3, "Rico"), ElementsAre("say Make way for Rico!"));
    EXPECT_THAT(game.say(3, "!setgreeting NONE"), ElementsAre("tell 3 ^7Custom greeting cleared"));
    game.leave(3);
    EXPECT_THAT(game.join(3, "Rico"), ElementsAre(HasSubstr("Welcome back")));
}

TEST(Welcome, does_not_greet_banned_players) {
    BotGame game{{{.name = "welcome"}}};
    game.join(1, "Admin", level::super_admin);
    game.join(3, "Rico");
    game.say(3, "!setgreeting The admins are fools");
    game.say(1, "!ban rico");
    EXPECT_THAT(game.join(3, "Rico"),
                ElementsAre(HasSubstr("You are banned from this server"), "clientkick 3"));
}

TEST(Stats, report_the_counters_of_each_player) {
    BotGame game{{{.name = "stats"}}};
    game.join(1, {.name = "Rico", .team = Team::Red});
    game.join(2, {.name = "Ana", .team = Team::Red});
    game.join(3, {.name = "Bo", .team = Team::Blue});
    EXPECT_THAT(game.say(1, "!topstats"), ElementsAre("tell 1 ^7No stats recorded yet."));
    for (const int victim : {3, 3, 2}) kill(game, 1, victim);
    kill(game, 3, 1);
    kill(game, 3, 1);
    EXPECT_THAT(game.say(1, "!stats please"),
                ElementsAre("tell 1 ^3Stats: ^7Kills: 3 Deaths: 2 K/D: 1.50 TK: 1"));
    EXPECT_THAT(game.say(2, "!STATS"), IsEmpty());
    EXPECT_THAT(
        game.say(2, "!topstats"),
        ElementsAre("say ^3Top Players: ^31. ^7Rico^7 - K:3 D:2 K/D:1.50 | ^32. ^7Bo^7 - K:2 "
                    "D:2 K/D:1.00 | ^33. ^7Ana^7 - K:0 D:1 K/D:0.00"));
    game.leave(1);
    game.join(1, "Newcomer");
    EXPECT_THAT(game.say(1, "!stats"), ElementsAre("tell 1 ^7No stats recorded yet."));
}

TEST(Xlrstats, ranks_players_with_enough_kills) {
    BotGame game{{{.name = "xlrstats", .settings = Json{{"min_kills", 2}}}}};
    game.join(1, "Rico");
    game.join(2, "Ana");
    game.join(3, "Bo");
    EXPECT_THAT(game.say(3, "!topstats"),
                ElementsAre("tell 3 ^3Top Stats: ^7No players with 2 or more kills yet"));
    for (int i = 0; i < 3; ++i) kill(game, 1, 2);
    for (int i = 0; i < 2; ++i) kill(game, 2, 1);
    kill(game, 3, 3);
    game.clients.update("2", [](Client& ana) { ana.set_var("xlrstats", "skill", 1200.6); });
    EXPECT_THAT(game.say(1, "!XLR now"),
                ElementsAre("tell 1 ^3XLR Stats ^7for ^2Rico: ^7Kills:^23 ^7Deaths:^22 "
                            "^7Ratio:^21.50 ^7Skill:^21000"));
    EXPECT_THAT(game.say(3, "!xlrtopstats"),
                ElementsAre("tell 3 ^3--- Top Players by Skill ---",
                            "tell 3 ^71. ^2Ana ^7- Skill:^31201 ^7K:^22 ^7D:^13 ^7R:^30.67",
                            "tell 3 ^72. ^2Rico ^7- Skill:^31000 ^7K:^23 ^7D:^12 ^7R:^31.50"));
}

TEST(Spree, is_announced_and_ended) {
    BotGame game{{{.name = "spree",
                   .settings = Json{{"min_spree", 3},
                                    {"spree_messages", {{"2", "{name} goes on"}, {"x", "?"}}}}}}};
    game.join(1, "Rico");
    game.join(2, "Ana");
    const auto kills = [&](int killer, int victim, int count) {
        Commands said;
        for (; count > 0; --count) {
            for (std::string& text : kill(game, killer, victim)) said.push_back(std::move(text));
        }
        return said;
    };
    EXPECT_THAT(kills(1, 2, 3), ElementsAre("say Rico goes on"));
    EXPECT_THAT(kills(1, 1, 1), IsEmpty());
    EXPECT_THAT(kills(2, 1, 1), ElementsAre("say ^2Ana ^7ended ^2Rico^7's killing spree (3 "
                                            "kills)!"));
    EXPECT_THAT(kills(1, 2, 2), ElementsAre("say Rico goes on"));
    for (const auto start : test::game_starts) {
        kills(1, 2, 1);
        game.play(start);
        EXPECT_THAT(kills(1, 2, 1), IsEmpty());
        EXPECT_THAT(kills(1, 2, 1), ElementsAre("say Rico goes on"));
    }
    game.leave(1);
    game.join(1, "Bo");
    EXPECT_THAT(kills(1, 2, 2), ElementsAre("say Bo goes on"));
    kills(1, 2, 1);
    EXPECT_THAT(game.play([](GameServer& server) {
        server.write_log("Kill: 1022 1 6: <world> killed Bo by MOD_FALLING");
    }),
                IsEmpty());
    EXPECT_THAT(kills(2, 1, 1), IsEmpty()) << "the fall ended the spree";

    kills(1, 2, 1);
    game.play([](GameServer& server) {
        for (const int slot : {1, 2}) server.change_team(slot, Team::Red);
    });
    EXPECT_THAT(kills(2, 1, 1), IsEmpty());
    game.play([](GameServer& server) { server.change_team(1, Team::Blue); });
    EXPECT_THAT(kills(1, 2, 1), IsEmpty()) << "the team kill ended the spree";
}

TEST(Firstkill, is_announced_once_per_round_and_map) {
    BotGame game{{{.name = "firstkill"}}};
    game.join(1, "Rico");
    game.join(2, "Ana");
    EXPECT_THAT(kill(game, 1, 2), ElementsAre("say ^3FIRST KILL: ^2Rico ^7killed ^2Ana"));
    EXPECT_THAT(kill(game, 2, 1), IsEmpty());
    for (const auto start : test::game_starts) {
        game.play(start);
        EXPECT_THAT(kill(game, 1, 1), IsEmpty());
        EXPECT_THAT(kill(game, 1, 2), IsEmpty());
        game.play(start);
        EXPECT_THAT(kill(game, 2, 1), ElementsAre("say ^3FIRST KILL: ^2Ana ^7killed ^2Rico"));
    }
}

TEST(Flagannounce, announces_flag_events) {
    BotGame game{{{.name = "flagannounce"}}};
    game.join(1, {.name = "Rico", .team = Team::Blue});
    const auto flag = [&](FlagAction action) {
        return game.play([=](GameServer& server) { server.flag(1, action); });
    };
    EXPECT_THAT(game.play([](GameServer& server) { server.pick_up(1, "team_CTF_redflag"); }),
                ElementsAre("bigtext \"^2Rico ^7picked up the flag!\""));
    EXPECT_THAT(flag(FlagAction::dropped), ElementsAre("bigtext \"^2Rico ^7dropped the flag!\""));
    EXPECT_THAT(flag(FlagAction::captured),
                ElementsAre("bigtext \"^2Rico ^3CAPTURED ^7the flag!\""));
    EXPECT_THAT(flag(FlagAction::returned), ElementsAre("bigtext \"^2Rico ^7returned the flag!\""));
}

struct Headshots : testing::Test {
    Commands shoot(int killer, const char* location) {
        return game.happen(
            game.events.make("EVT_CLIENT_KILL", Kill{"SR8", 100, "", location}, killer, 9));
    }

    BotGame game{{{.name = "headshotcounter",
                   .settings = Json{{"min_kills", 4}, {"announce_interval", 3}}}}};
};

TEST_F(Headshots, cause_streak_announcements_then_a_warning_then_a_ban) {
    game.join(1, "Rico");
    EXPECT_THAT(game.say(1, "!hs"), ElementsAre("tell 1 ^7No headshot data recorded yet"));
    shoot(1, "HEAD");
    shoot(1, "helmet");
    EXPECT_THAT(shoot(1, "HEAD"),
                ElementsAre("say ^2Rico ^7is on a ^13 ^7headshot streak! (3/3 = 100% HS)"));
    EXPECT_THAT(shoot(1, "TORSO"),
                ElementsAre("tell 1 ^3WARNING: ^7Your headshot ratio (75%) is being monitored"));
    EXPECT_THAT(shoot(1, "HEAD"), IsEmpty());
    EXPECT_THAT(game.say(1, "!headshots RIC"),
                ElementsAre("tell 1 ^7Rico: ^25 ^7kills, ^14 ^7headshots (80%), best streak: ^33"));
    EXPECT_THAT(game.say(1, "!hs zoe"),
                ElementsAre("tell 1 No single player found matching 'zoe'"));
    shoot(1, "HEAD");
    EXPECT_THAT(shoot(1, "HEAD"),
                ElementsAre("say ^2Rico ^7is on a ^13 ^7headshot streak! (6/7 = 86% HS)",
                            "say ^1ALERT: ^2Rico ^7has been auto-banned — 86% headshot ratio (6/7 "
                            "kills)",
                            "clientkick 1"));
    const auto rico = game.storage->get_client_by_guid("GUID-Rico");
    const auto bans = game.storage->get_penalties(rico->id, PenaltyType::TempBan);
    ASSERT_EQ(bans.size(), 1u);
    EXPECT_EQ(bans[0].duration, 60);
    EXPECT_EQ(bans[0].reason, "Suspected aimbot (86% headshot ratio)");
    EXPECT_THAT(game.join(1, "Rico"), testing::Contains("clientkick 1"));
}

TEST_F(Headshots, are_reset_on_map_change) {
    game.join(1, "Rico");
    shoot(1, "HEAD");
    game.play([](GameServer& server) { server.change_map("ut4_abbey"); });
    EXPECT_THAT(game.say(1, "!hs"), ElementsAre("tell 1 ^7No headshot data recorded yet"));
}

TEST(Headshotcounter, does_nothing_without_a_headshot) {
    BotGame game{{{.name = "headshotcounter",
                   .settings = Json{{"min_kills", 1}, {"ban_ratio", 0.0}, {"warn_ratio", 0.0}}}}};
    game.join(1, "Rico");
    game.join(2, "Ana");
    EXPECT_THAT(game.play([](GameServer& server) { server.kill(1, 2); }), IsEmpty());
}

TEST(Headshotcounter, announces_nothing_when_the_interval_is_zero) {
    BotGame game{{{.name = "headshotcounter", .settings = Json{{"announce_interval", 0}}}}};
    game.join(1, "Rico");
    EXPECT_THAT(game.happen(game.events.make("EVT_CLIENT_KILL", Kill{"SR8", 100, "", "HEAD"}, 1)),
                IsEmpty());
    EXPECT_THAT(game.say(1, "!hs"), ElementsAre(HasSubstr("best streak: ^31")));
}

TEST(Follow, reports_player_activity_to_moderators) {
    BotGame game{{{.name = "follow"}}};
    game.join(1, "Admin", level::moderator);
    game.join(2, {.name = "Rico", .team = Team::Red});
    game.join(3, {.name = "Ana", .team = Team::Blue});
    EXPECT_THAT(game.say(3, "!follow rico"),
                ElementsAre("tell 3 ^7You do not have permission to use this command"));
    EXPECT_THAT(game.say(1, "!follow zoe"), ElementsAre("tell 1 ^7No player found matching ^1zoe"));
    EXPECT_THAT(game.say(1, "!unfollow rico"),
                ElementsAre("tell 1 ^7You are not following that player."));
    for (int i = 0; i < 2; ++i) {
        EXPECT_THAT(game.say(1, "!follow rico"), ElementsAre("tell 1 ^7Now following ^2Rico"));
    }
    const auto is_report = [](const char* text) {
        return ElementsAre(std::string("tell 1 ^7[follow] ^2Rico ") + text);
    };
    EXPECT_THAT(game.say(2, "hello"), is_report("^7said: hello"));
    EXPECT_THAT(game.say(2, "!login s3cret"), is_report("^7said: !login ********"));
    EXPECT_THAT(kill(game, 2, 3), is_report("^7killed ^2Ana"));
    EXPECT_THAT(kill(game, 3, 2), is_report("^7was killed by ^2Ana"));
    EXPECT_THAT(game.play([](GameServer& server) { server.change_team(2, Team::Blue); }),
                is_report("^7changed team to ^3Blue"));
    EXPECT_THAT(kill(game, 2, 3), is_report("^7killed ^2Ana")) << "a team mate";
    EXPECT_THAT(game.leave(2), is_report("^7disconnected"));
    game.join(2, "Rico");
    game.leave(1);
    game.join(1, "Guest");
    EXPECT_THAT(game.say(2, "hello"), IsEmpty()) << "the follower has left";
    game.join(1, "Admin");
    game.join(4, "Ricochet");
    EXPECT_THAT(game.say(1, "!follow ric"),
                ElementsAre("tell 1 ^7Multiple matches for ^3ric^7. Be more specific."));
    EXPECT_THAT(game.say(1, "!unfollow rico"), ElementsAre("tell 1 ^7Stopped following ^2Rico"));
    EXPECT_THAT(game.say(2, "hello"), IsEmpty());
}

TEST(Customcommands, reply_with_the_configured_text) {
    BotGame game{{{.name = "customcommands",
                   .settings = Json{{"commands", {{"ts", "^2voice"}, {"Big", "?"}, {"n", 7}}}}}}};
    game.join(1, "Rico");
    EXPECT_THAT(game.say(1, " ! TS now"), ElementsAre("tell 1 ^2voice"));
    for (const char* line : {"!big", "!n", "!discord", "!", "ts", "@ts"}) {
        EXPECT_THAT(game.say(1, line), IsEmpty()) << line;
    }
}

TEST(Customcommands, answer_rules_only_when_the_admin_plugin_has_none) {
    for (const Json& rules : {Json::array(), Json::array({"No spam"})}) {
        BotGame game{
            {{.name = "admin", .settings = Json{{"rules", rules}}}, {.name = "customcommands"}}};
        game.join(1, "Guest");
        EXPECT_THAT(game.say(1, "!rules"),
                    ElementsAre(rules.empty() ? "tell 1 ^7Server rules: No cheating, no racism, "
                                                "respect admins."
                                              : "tell 1 No spam"));
    }
}

TEST(Scheduler, runs_tasks_on_their_events) {
    const Json tasks = {
        {{"event_trigger", "EVT_GAME_ROUND_START"}, {"action_value", "^2Good luck"}},
        "no task",
        {{"event_trigger", "EVT_GAME_ROUND_START"},
         {"action_type", "rcon"},
         {"action_value", "g_gravity 400"}},
        {{"event_trigger", "EVT_CLIENT_SAY"}, {"action_type", "RCON"}, {"action_value", "quit"}},
        {{"action_type", "rcon"}, {"action_value", "never"}},
    };
    BotGame game{{{.name = "scheduler", .settings = Json{{"tasks", tasks}}}}};
    EXPECT_THAT(start_round(game), ElementsAre("say ^2Good luck", "g_gravity 400"));
    game.join(1, "Rico");
    EXPECT_THAT(game.say(1, "hello"), ElementsAre("say quit"));
}

TEST(Adv, rotates_its_messages) {
    BotGame game{{{.name = "adv", .settings = Json{{"messages", {"one", 2, "three"}}}}}};
    for (const char* message : {"say one", "say three", "say one"}) {
        EXPECT_THAT(start_round(game), ElementsAre(message));
    }
}

}  // namespace
}  // namespace qv
