#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <iterator>
#include <thread>

#include "base/log.h"
#include "model/chat.h"
#include "model/level.h"
#include "plugins/bot_game.h"

namespace qv {
namespace {

using test::BotGame;
using test::Commands;
using test::FlagAction;
using test::GameServer;
using testing::AnyOf;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using namespace std::chrono_literals;

// Chat

TEST(SpamControl, warns_for_flooding_and_repetition) {
    BotGame game{{{.name = "spamcontrol",
                   .settings = Json{{"max_messages", 4}, {"time_window_secs", 3600}}}}};
    const std::string slow_down = "tell 3 ^1Spam warning: slow down!";
    const std::string stop_repeating = "tell 3 ^1Spam warning: stop repeating!";
    game.join(3, "Rico");
    EXPECT_THAT(game.say(3, "hi"), IsEmpty());
    EXPECT_THAT(game.say(3, "hi"), IsEmpty());
    EXPECT_THAT(game.say(3, "hi"), ElementsAre(stop_repeating));
    EXPECT_THAT(game.say(3, "hi"), IsEmpty());
    EXPECT_THAT(game.say(3, "anybody here?"), ElementsAre(slow_down));
}

TEST(SpamControl, counts_only_the_messages_within_the_window) {
    BotGame game{
        {{.name = "spamcontrol",
          .settings = Json{{"max_messages", 1}, {"time_window_secs", 1}, {"max_repeats", 2}}}}};
    game.join(3, "Rico");
    EXPECT_THAT(game.say(3, "gg"), IsEmpty());
    std::this_thread::sleep_for(1s);
    EXPECT_THAT(game.say(3, "gg"), IsEmpty());
}

TEST(Login, checks_the_password_and_hides_it_from_other_plugins) {
    BotGame game{{{.name = "login"}, {.name = "censor", .settings = Json{{"bad_words", {"x"}}}}}};
    game.join(1, "Guest");
    game.join(2, "Admin", level::moderator);
    struct Case {
        int slot;
        const char* line;
        const char* answer;
    };
    const Case cases[] = {
        {1, "!login secret", "^7You don't need to login"},
        {1, "!setpassword four", "^2Password set successfully"},
        {2, "!login", "Usage: !login <password>"},
        {2, "!login secret", "^1No password set. Use !setpassword first"},
        {2, "!setpassword  ", "Usage: !setpassword <password>"},
        {2, "!setpassword abc", "^1Password must be at least 4 characters"},
        {2, "!SetPassword  two Xords ", "^2Password set successfully"},
        {2, "!login two xords", "^1Invalid password"},
        {2, "!LOGIN two Xords", "^2Login successful"},
    };
    for (const Case& c : cases) {
        EXPECT_THAT(game.say(c.slot, c.line),
                    ElementsAre("tell " + std::to_string(c.slot) + " " + c.answer))
            << c.line;
    }
    EXPECT_THAT(game.say(2, "@login two Xords"), IsEmpty());
    EXPECT_THAT(game.player(2).get_var("login", "password")->dump(), Not(HasSubstr("Xords")));
    game.leave(2);
    game.join(2, "Admin");
    EXPECT_THAT(game.say(2, "!login two Xords"), ElementsAre(HasSubstr("No password set")));
}

// Votes

TEST(Callvote, stores_votes_and_vetoes_forbidden_ones) {
    BotGame game{
        {{.name = "callvote", .settings = Json{{"min_level", 2}, {"blocked_votes", {"kick", 3}}}}}};
    game.join(1, "Guest");
    game.join(2, "Regular", level::regular);
    const auto call = [&](int slot, std::string_view vote) {
        return game.play([&](GameServer& server) { server.call_vote(slot, vote); });
    };
    EXPECT_THAT(call(2, "map ut4_casa"), IsEmpty());
    EXPECT_THAT(call(2, "KICK Rico the great"),
                ElementsAre("tell 2 ^1Callvote 'kick' is not allowed", "veto"));
    EXPECT_THAT(call(1, "restart"),
                ElementsAre("tell 1 ^1You do not have permission to call votes", "veto"));

    std::vector<std::string> votes;
    for (const VoteRecord& vote : game.storage->get_recent_votes(10)) {
        EXPECT_EQ(vote.client_id, game.player(vote.client_name == "Guest" ? 1 : 2).id);
        votes.push_back(vote.client_name + ": " + vote.vote_type + " '" + vote.vote_data + "'");
    }
    EXPECT_THAT(votes, testing::UnorderedElementsAre("Regular: map 'ut4_casa'",
                                                     "Regular: kick 'Rico the great'",
                                                     "Guest: restart ''"));
}

TEST(Callvote, recognizes_each_name_of_a_blocked_vote) {
    struct Case {
        const char* blocked;
        const char* vote;
        bool is_vetoed;
    };
    const Case cases[] = {
        {"kick", "clientkickreason \"5\"", true},
        {"kick", "ClientKick 5", true},
        {"clientkickreason", "clientkickreason \"5\"", true},
        {"Kick", "kick Rico", true},
        {"nextmap", "g_nextmap ut4_casa", true},
        {"g_nextmap", "g_nextmap ut4_casa", true},
        {"cyclemap", "cyclemap", true},
        {"map", "g_nextmap ut4_casa", false},
        {"map", "cyclemap", false},
        {"", "cyclemap", false},
    };
    for (const Case& c : cases) {
        BotGame game{{{.name = "callvote", .settings = Json{{"blocked_votes", {c.blocked}}}}}};
        game.join(1, "Rico");
        const Commands commands =
            game.play([&](GameServer& server) { server.call_vote(1, c.vote); });
        EXPECT_EQ(testing::Value(commands, Contains("veto")), c.is_vetoed)
            << c.blocked << ": " << c.vote;
    }
}

TEST(Callvote, vetoes_even_when_the_caller_is_not_stored) {
    const log::Capture log;
    BotGame game{{{.name = "callvote", .settings = Json{{"blocked_votes", {"map"}}}}}};
    EXPECT_THAT(game.happen(game.events.make("EVT_CLIENT_CALLVOTE", Text{"map ut4_casa"}, 7)),
                ElementsAre("tell 7 ^1Callvote 'map' is not allowed", "veto"));
    EXPECT_THAT(log.text(), HasSubstr("Failed to persist vote to DB"));
}

// Slots

TEST(SpecChecker, warns_and_then_kicks_spectators) {
    BotGame game{{{.name = "specchecker", .settings = Json{{"min_players", 3}}}}};
    game.join(1, {.name = "Rico", .team = Team::Spectator});
    game.join(2, {.name = "Chief", .team = Team::Spectator}, level::moderator);
    game.pass(500s);
    EXPECT_THAT(start_round(game), IsEmpty());
    game.play([](GameServer& server) {
        server.change_team(1, Team::Red);
        server.change_team(1, Team::Spectator);
    });
    EXPECT_THAT(game.join(3, {.name = "Ana", .team = Team::Red}), IsEmpty());
    const auto after = [&](std::chrono::seconds time) {
        game.pass(time);
        return start_round(game);
    };
    EXPECT_THAT(after(60s), IsEmpty());
    EXPECT_THAT(after(1s), ElementsAre("tell 1 ^3WARNING: ^7You will be kicked for spectating in "
                                       "^1239 ^7seconds. Join a team!"));
    EXPECT_THAT(after(59s), IsEmpty());
    EXPECT_THAT(after(1s), ElementsAre(HasSubstr("in ^1179 ^7seconds")));
    EXPECT_THAT(after(179s),
                ElementsAre("tell 1 ^1You have been kicked for spectating too long on a full "
                            "server",
                            "clientkick 1"));
}

TEST(SpecChecker, counts_only_the_time_with_enough_players) {
    BotGame game{{{.name = "specchecker", .settings = Json{{"min_players", 2}}}}};
    game.join(1, {.name = "Rico", .team = Team::Spectator});
    Commands warnings;
    for (int i = 0; i < 5; ++i) {
        game.pass(1h);
        std::ranges::move(game.join(2, {.name = "Ana", .team = Team::Red}),
                          std::back_inserter(warnings));
        game.pass(50s);
        game.leave(2);
    }
    EXPECT_THAT(warnings, ElementsAre(HasSubstr(" ^1200 ^7seconds"), HasSubstr(" ^1150 ^7seconds"),
                                      HasSubstr(" ^1100 ^7seconds")));
    game.join(2, {.name = "Ana", .team = Team::Red});
    game.pass(50s);
    EXPECT_THAT(start_round(game), Contains("clientkick 1"));
}

TEST(SpecChecker, counts_from_0_after_a_time_without_limit) {
    PluginConfig plugin{.name = "specchecker", .settings = Json{{"min_players", 1}}};
    BotGame game{{plugin}};
    game.join(1, {.name = "Rico", .team = Team::Spectator});
    for (const int limit : {0, 300}) {
        plugin.settings = Json{{"min_players", 1}, {"max_spec_time", limit}};
        game.plugins.load_settings({plugin});
        game.pass(1h);
        EXPECT_THAT(start_round(game), Not(Contains("clientkick 1"))) << limit;
    }
}

TEST(Afk, moves_or_kicks_idle_players) {
    const Commands moved = {"forceteam 1 spectator",
                            "tell 1 ^7AFK: You have been inactive too long"};
    for (const bool move : {true, false}) {
        BotGame game{
            {{.name = "afk", .settings = Json{{"min_players", 3}, {"move_to_spec", move}}}}};
        game.join(1, {.name = "Rico", .team = Team::Red});
        game.join(2, {.name = "Ana", .team = Team::Red});
        game.say(1, "hello");
        game.say(2, "hello");
        game.join(3, "Leaving");
        game.pass(600s);
        EXPECT_THAT(start_round(game), IsEmpty()) << "not idle for long enough";
        game.leave(3);
        game.pass(1s);
        EXPECT_THAT(start_round(game), IsEmpty()) << "too few players";
        game.join(3, {.name = "New", .team = Team::Blue});
        game.play([](GameServer& server) { server.hit(2, 1); });
        EXPECT_EQ(start_round(game), move ? moved : Commands{"clientkick 1"});
    }
}

TEST(Afk, leaves_players_who_take_part_in_the_game) {
    struct Case {
        const char* activity;
        std::function<void(GameServer&)> act;
    };
    const Case cases[] = {
        {"team", [](GameServer& server) { server.change_team(1, Team::Blue); }},
        {"item", [](GameServer& server) { server.pick_up(1, "ut_item_vest"); }},
        {"flag", [](GameServer& server) { server.flag(1, FlagAction::returned); }},
        {"bomb", [](GameServer& server) { server.bomb(1, "planted"); }},
    };
    for (const Case& c : cases) {
        BotGame game{{{.name = "afk", .settings = Json{{"min_players", 2}}}}};
        game.join(1, {.name = "Rico", .team = Team::Red});
        game.join(2, {.name = "Ana", .team = Team::Red});
        game.say(1, "hello");
        // Playing does not start the measurement.
        game.play([](GameServer& server) { server.pick_up(2, "ut_item_vest"); });
        game.pass(601s);
        game.play(c.act);
        EXPECT_THAT(start_round(game), IsEmpty()) << c.activity;
    }
}

TEST(Afk, ignores_game_types_without_logged_kills) {
    for (const char* type : {"9", "10"}) {
        BotGame game{{{.name = "afk", .settings = Json{{"min_players", 1}}}}};
        game.join(1, {.name = "Rico", .team = Team::Red});
        game.say(1, "hello");
        game.pass(601s);
        for (const char* running : {type, "4"}) {
            game.state.change([&](Game& state) { state.game_type = running; });
            EXPECT_THAT(start_round(game), IsEmpty()) << type << ", now " << running;
        }
    }
}

TEST(Makeroom, kicks_one_player_for_an_admin) {
    BotGame game{{{.name = "makeroom", .settings = Json{{"max_players", 5}}}}};
    game.join(1, "Regular", level::regular);
    game.join(2, "Rico");
    game.join(3, "Ana");
    game.join(4, "Boss", level::super_admin);
    EXPECT_THAT(game.join(5, "Bob"), IsEmpty());
    game.leave(5);
    // The second "EVT_CLIENT_AUTH", for the account, must not kick another player.
    EXPECT_THAT(game.join(5, {.name = "Chief", .auth = "chief"}, level::moderator),
                ElementsAre("tell 2 ^1Server is full. Making room for an admin.", "clientkick 2"));
    game.join(2, "Rico");
    EXPECT_THAT(game.play([](GameServer& server) { server.change_map("ut4_abbey"); }), IsEmpty());
}

TEST(Makeroom, kicks_nobody_for_an_admin_who_was_there_at_the_start_or_is_banned) {
    BotGame game{{{.name = "makeroom", .settings = Json{{"max_players", 2}}}}};
    game.join(1, "Chief", level::moderator);
    game.join(2, "Rico");
    game.clients.connect("1", game.player(1));  // silently, as at start-up
    EXPECT_THAT(game.play([](GameServer& server) { server.change_map("ut4_abbey"); }), IsEmpty());

    game.play([&](GameServer&) { game.bot.ban(game.bot.player_in_slot("1"), "abuse"); });
    game.join(1, "Chief");
    EXPECT_THAT(game.server.slots(), ElementsAre(2));
}

TEST(Moderation, limits_of_0_mean_no_limit_or_the_first_time) {
    struct Case {
        const char* plugin;
        const char* limit;
        void (*act)(GameServer&);
        Commands commands;
    };
    const auto say_hello = [](GameServer& server) { server.say(1, "hello"); };
    const auto play_with_admin = [](GameServer& server) {
        server.join(3, {.name = "Chief", .guid = "GUID-Chief"});
        server.start_round();
    };
    const Case cases[] = {
        {"specchecker", "max_spec_time", play_with_admin, {}},
        {"afk", "afk_threshold_secs", play_with_admin, {}},
        {"makeroom", "max_players", play_with_admin, {}},
        {"censor",
         "max_warnings",
         [](GameServer& server) { server.say(1, "badger"); },
         {"tell 1 ^1Kicked for repeated offensive language", "clientkick 1"}},
        {"namechecker",
         "max_name_changes",
         [](GameServer& server) { server.rename(1, "Eve"); },
         {"tell 1 ^1Too many name changes", "clientkick 1"}},
        {"spawnkill",
         "max_spawnkills",
         [](GameServer& server) { server.spawn(2), server.kill(1, 2); },
         {"tell 1 ^1WARNING: ^7Stop spawn killing!"}},
        {"spamcontrol", "max_messages", say_hello, {"tell 1 ^1Spam warning: slow down!"}},
        {"spamcontrol", "max_repeats", say_hello, {"tell 1 ^1Spam warning: stop repeating!"}},
    };
    for (const Case& c : cases) {
        BotGame game{
            {{.name = c.plugin,
              .settings = Json{{c.limit, 0}, {"min_players", 3}, {"bad_words", {"badger"}}}}}};
        game.join(3, "Chief", level::moderator);
        game.leave(3);
        game.join(1, {.name = "Rico", .team = Team::Spectator});
        game.join(2, {.name = "Ana", .team = Team::Red});
        game.say(1, "hello");
        game.pass(601s);
        EXPECT_EQ(game.play(c.act), c.commands) << c.plugin << " " << c.limit;
    }
}

TEST(VpnCheck, refuses_listed_addresses) {
    BotGame game{
        {{.name = "vpncheck",
          .settings = Json{{"blocked_ranges",
                            {"10.0.0.0 - 10.255.255.255", "200.0.0.9-200.0.0.1", "192.0.2.0/24",
                             "198.51.100.300-199.0.0.0", 5, "203.0.113.7-203.0.113.7"}}}}}};
    struct Case {
        const char* address;
        bool is_blocked;
    };
    for (const Case& c :
         {Case{"10.0.0.0", true}, Case{"10.255.255.255", true}, Case{"11.0.0.0", false},
          Case{"200.0.0.5", false}, Case{"192.0.2.1", false}, Case{"198.60.0.1", false},
          Case{"203.0.113.7", true}, Case{"203.0.113.8", false}}) {
        EXPECT_EQ(game.join(3, {.name = "Rico", .ip = c.address}),
                  c.is_blocked ? Commands{"clientkick 3"} : Commands{})
            << c.address;
        game.leave(3);
    }
}

TEST(InactivePluginSettings, are_logged_at_startup) {
    const log::Capture log;
    const BotGame game{
        {{.name = "countryfilter",
          .settings = Json{{"mode", "allowlist"}, {"countries", {"us", "US", "De", 4}}}},
         {.name = "pingwatch", .settings = Json{{"max_ping", 300}}}}};
    EXPECT_THAT(log.text(), HasSubstr("CountryFilter plugin started mode=Allowlist countries=2"));
    EXPECT_THAT(log.text(), HasSubstr("PingWatch plugin started max_ping=300"));
}

TEST(Moderation, starts_afresh_when_a_plugin_is_enabled_again) {
    const auto say = [](GameServer& server) { server.say(1, "hello"); };
    const auto start_round = [](GameServer& server) { server.start_round(); };
    const auto team_kill = [](GameServer& server) { server.kill(1, 2); };
    const auto spawn_kill = [](GameServer& server) { server.spawn(3), server.kill(1, 3); };
    struct Case {
        PluginConfig plugin;
        Team team;
        void (*before)(GameServer&), (*after)(GameServer&);
    };
    const Case cases[] = {
        {{.name = "afk", .settings = Json{{"min_players", 1}}}, Team::Red, say, start_round},
        {{.name = "specchecker", .settings = Json{{"min_players", 1}}},
         Team::Spectator,
         say,
         start_round},
        {{.name = "tk", .settings = Json{{"max_team_kills", 2}}}, Team::Red, team_kill, team_kill},
        {{.name = "spawnkill", .settings = Json{{"max_spawnkills", 2}, {"action", "kick"}}},
         Team::Red,
         spawn_kill,
         spawn_kill},
    };
    for (auto [plugin, team, before, after] : cases) {
        BotGame game{{plugin}};
        game.join(1, {.name = "Rico", .team = team});
        game.join(2, {.name = "Ana", .team = Team::Red});
        game.join(3, {.name = "Ben", .team = Team::Blue});
        game.play(before);
        plugin.enabled = false;
        game.plugins.load_settings({plugin});
        game.pass(601s);
        plugin.enabled = true;
        game.plugins.load_settings({plugin});
        EXPECT_THAT(game.play(after), Not(Contains(AnyOf("forceteam 1 spectator", "clientkick 1"))))
            << plugin.name;
    }
}

}  // namespace
}  // namespace qv
