#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/log.h"
#include "model/level.h"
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

Commands rename(BotGame& game, int slot, std::string_view name) {
    return game.play([&](GameServer& server) { server.rename(slot, name); });
}

// Forbidden words and names

struct Censor : testing::Test {
    static PluginConfig entry(const char* action) {
        return {.name = "censor",
                .settings = Json{{"bad_words", {" badger ", "(", "", 7, "über"}},
                                 {"bad_names", {"^evil"}},
                                 {"action", action}}};
    }
    BotGame game{{entry(" BAN ")}};
};

TEST_F(Censor, warns_for_bad_words_and_then_kicks) {
    game.join(3, "Rico");
    EXPECT_THAT(game.say(3, "good game"), IsEmpty());
    EXPECT_THAT(game.say(3, "you BADGERS"), ElementsAre("tell 3 ^1Watch your language! ^7(1/3)"));
    EXPECT_THAT(rename(game, 3, "Über"), ElementsAre("tell 3 ^1Watch your language! ^7(2/3)"));
    EXPECT_THAT(game.play([](GameServer& server) { server.say_team(3, "badger"); }),
                ElementsAre("tell 3 ^1Kicked for repeated offensive language", "clientkick 3"));
    EXPECT_THAT(game.penalties("Rico"), ElementsAre("Kick by censor: Repeated offensive language"));
}

TEST_F(Censor, counts_for_the_player_and_not_for_his_slot) {
    game.join(3, "Rico");
    game.say(3, "badger");
    game.play([](GameServer& server) { server.change_map("ut4_abbey"); });
    EXPECT_THAT(game.say(3, "badger"), ElementsAre(HasSubstr("(2/3)")));
    game.leave(3);
    game.join(3, "Ana");
    EXPECT_THAT(game.say(3, "badger"), ElementsAre(HasSubstr("(1/3)")));
}

TEST_F(Censor, removes_a_player_with_a_bad_name) {
    game.join(3, "Rico");
    EXPECT_THAT(rename(game, 3, "Evil badger"), ElementsAre("banclient 3", "clientkick 3"));
    EXPECT_THAT(game.penalties("Rico"),
                ElementsAre("Ban by censor: Offensive player name (matched (?i)^evil)"));

    BotGame mild{{entry("remove")}};
    mild.join(3, "Rico");
    EXPECT_THAT(rename(mild, 3, "Evil"), ElementsAre("clientkick 3"));
}

TEST_F(Censor, logs_skipped_patterns) {
    const log::Capture log;
    const BotGame same{{entry("kick")}};
    EXPECT_THAT(log.text(), HasSubstr("censor: skipping empty bad_words entry"));
    EXPECT_THAT(log.text(), HasSubstr("censor: skipping invalid bad_words regex pattern=( error="));
    EXPECT_THAT(log.text(), HasSubstr("Censor plugin started bad_words=2 bad_names=1"));
}

TEST_F(Censor, ignores_the_commands_of_moderators) {
    struct Case {
        std::uint32_t level;
        const char* line;
        bool is_ignored;
    };
    const Case cases[] = {
        {level::moderator, "!warn ben don't say badger", true},
        {level::moderator, "@warn ben badger", true},
        {level::moderator, " &WARN ben badger", true},
        {level::moderator, "!badger", false},
        {level::moderator, "! warn ben badger", false},
        {level::moderator, "warn ben badger", false},
        {level::moderator, "!ban ben badger", false},  // not allowed at this level
        {level::guest, "!warn ben badger", false},
        {level::guest, "!help badger", false},
    };
    game.join(2, "Ben");
    for (const Case& c : cases) {
        game.join(1, c.level == level::guest ? "Rico" : "Chief", c.level);
        EXPECT_EQ(testing::Value(game.say(1, c.line), Contains(HasSubstr("Watch your language!"))),
                  !c.is_ignored)
            << c.level << " " << c.line;
        game.leave(1);
    }
}

TEST(NamePatterns, spare_innocent_players) {
    struct Case {
        const char* pattern;
        const char* refused;
        const char* accepted;
    };
    const Case cases[] = {
        {"nazi|hitler|", "Hitler", "Bob"},      {"|nazi|hitler", "Hitler", "Bob"},
        {"nazi||hitler", "Hitler", "Bob"},      {"nazi|hitler | ", "TheNazi", "Bob"},
        {R"(^(?!\[ADM\]))", "Bob", "[ADM]Bob"}, {R"(\|ADM\|)", "|ADM|Bob", "ADM"},
    };
    for (const auto& [plugin, list] : {std::pair("censor", "bad_names"),
                                       {"censorurt", "banned_names"},
                                       {"namechecker", "forbidden_patterns"}}) {
        for (const Case& c : cases) {
            BotGame game{{{.name = plugin, .settings = Json{{list, {c.pattern}}}}}};
            EXPECT_THAT(game.join(3, c.accepted), IsEmpty()) << plugin << " " << c.pattern;
            EXPECT_THAT(rename(game, 3, c.accepted + std::string("2")), IsEmpty())
                << plugin << " " << c.pattern;
            EXPECT_THAT(rename(game, 3, c.refused), Contains("clientkick 3"))
                << plugin << " " << c.pattern;
        }
    }
}

TEST(BannedNames, are_refused_whatever_their_colours) {
    BotGame game{{{.name = "censorurt"}}};
    // Kicked once, although the account causes a second "EVT_CLIENT_AUTH".
    EXPECT_THAT(game.join(3, {.name = "The-^1N^2a^3zi", .auth = "nazi"}),
                ElementsAre("clientkick 3"));
    EXPECT_THAT(game.penalties("The-^1N^2a^3zi"),
                ElementsAre(R"(Kick by censorurt: Offensive player name (matched (?i)\bnazi\b))"));
    EXPECT_THAT(game.join(3, "Nazira"), IsEmpty());
    EXPECT_THAT(rename(game, 3, "Adolf"), ElementsAre("clientkick 3"));

    BotGame own{
        {{.name = "censorurt", .settings = Json{{"banned_names", {"clan"}}, {"action", "ban"}}}}};
    EXPECT_THAT(own.join(3, "Adolf"), IsEmpty());
    EXPECT_THAT(own.join(4, "[CLAN]Rico"), ElementsAre("banclient 4", "clientkick 4"));
}

// Name rules

struct NameChecker : testing::Test {
    BotGame game{{{.name = "namechecker"}}};
};

TEST_F(NameChecker, rejects_placeholder_names) {
    struct Case {
        const char* name;
        bool is_forbidden;
    };
    for (const Case& c : {Case{"PLAYER", true}, Case{"^1Unnamed^7Player", true}, Case{"^1^2", true},
                          Case{"NewPlayer", true}, Case{"PlayerOne", false}}) {
        const Commands commands = game.join(3, c.name);
        if (c.is_forbidden) {
            EXPECT_THAT(commands, ElementsAre("tell 3 ^1Forbidden player name", "clientkick 3"))
                << c.name;
            EXPECT_THAT(game.penalties(c.name),
                        ElementsAre("Kick by namechecker: Forbidden player name"));
        } else {
            EXPECT_THAT(commands, IsEmpty()) << c.name;
        }
    }
}

TEST_F(NameChecker, rejects_duplicate_names) {
    game.join(3, "Bob");
    EXPECT_THAT(game.join(4, "^1bob"),
                ElementsAre("tell 4 ^1Duplicate player name", "clientkick 4"));
    game.join(5, "Ana");
    EXPECT_THAT(rename(game, 5, "BOB"),
                ElementsAre("tell 5 ^1Duplicate player name", "clientkick 5"));
    // The game crashed, and the server still shows the player in the old slot.
    EXPECT_THAT(game.join(6, "Bob"), IsEmpty());
}

TEST(DuplicateNames, are_not_the_players_own_old_connection) {
    struct Case {
        const char* old_guid;
        const char* old_address;
        bool is_kicked;
    };
    for (const Case& c : {Case{"", "10.0.0.7", false}, Case{"", "10.0.0.8", true},
                          Case{"GUID-Bob", "10.0.0.8", false}, Case{"GUID-2", "10.0.0.7", true}}) {
        BotGame game{{{.name = "namechecker"}}};
        Client old(c.old_guid, "Bob");
        old.ip = c.old_address;
        game.clients.connect("3", old);
        EXPECT_EQ(!game.join(4, {.name = "Bob", .ip = "10.0.0.7"}).empty(), c.is_kicked)
            << c.old_guid << " " << c.old_address;
    }
}

TEST(DuplicateNames, are_left_to_the_admin_or_else_to_the_first) {
    struct Case {
        std::uint32_t present_level;
        std::uint32_t joining_level;
        const char* kicked;
    };
    const Case cases[] = {
        {level::guest, level::owner, "3"}, {level::moderator, level::owner, "3"},
        {level::owner, level::owner, "4"}, {level::owner, level::moderator, "4"},
        {level::guest, level::user, "4"},  // anybody can register
    };
    for (const Case& c : cases) {
        BotGame game{{{.name = "namechecker"}}};
        game.join(3, {.name = "Bob", .guid = "GUID-present"}, c.present_level);
        EXPECT_THAT(game.join(4, {.name = "Bob", .guid = "GUID-joining"}, c.joining_level),
                    ElementsAre(fmt::format("tell {} ^1Duplicate player name", c.kicked),
                                fmt::format("clientkick {}", c.kicked)))
            << c.present_level << " " << c.joining_level;
    }
}

TEST(DuplicateNames, cost_only_the_imposter_the_game_at_a_map_change) {
    for (const int imposter : {2, 5}) {
        BotGame game{{{.name = "namechecker"}}};
        game.join(3, "Bob");
        game.join(imposter, "Troll");
        game.play([&](GameServer& server) {
            server.rename(imposter, "Bob");
            server.change_map("ut4_abbey");
        });
        EXPECT_THAT(game.server.slots(), ElementsAre(3));
    }
}

TEST_F(NameChecker, skips_unidentified_players) {
    EXPECT_THAT(game.join(3, {.name = "Rico", .auth = "rico"}), IsEmpty());
    game.clients.update("3", [](Client& player) { player.name = player.guid = ""; });
    EXPECT_THAT(game.happen(game.events.make("EVT_CLIENT_AUTH", Empty{}, 3)), IsEmpty());
}

TEST_F(NameChecker, limits_name_changes) {
    game.join(3, "Rico");
    const auto rename_times = [&](int times) {
        for (int i = 0; i < times; ++i) {
            EXPECT_THAT(rename(game, 3, "Rico" + std::to_string(i)), IsEmpty());
            game.pass(std::chrono::seconds(10));
        }
    };
    rename_times(5);
    game.pass(std::chrono::seconds(300));
    rename_times(5);
    EXPECT_THAT(rename(game, 3, "Rico"),
                ElementsAre("tell 3 ^1Too many name changes", "clientkick 3"));
    EXPECT_THAT(game.penalties("Rico"), ElementsAre("Kick by namechecker: Too many name changes"));
    game.join(3, "Ana");
    EXPECT_THAT(rename(game, 3, "Anabel"), IsEmpty());
}

TEST(Nicknames, belong_to_their_owner) {
    const auto entry = [](bool warn) {
        return PluginConfig{.name = "nickreg",
                            .settings = Json{{"warn_before_kick", warn},
                                             {"nicknames", {{"^1Ri co", "@1"}, {"Ana", "me"}}}}};
    };
    BotGame game{{entry(true)}};
    EXPECT_THAT(game.join(3, "RICO"), IsEmpty());  // the first stored player has id 1
    game.leave(3);
    EXPECT_THAT(game.join(4, {.name = "^2ric o", .guid = "GUID-impostor"}),
                ElementsAre("tell 4 ^1WARNING: ^7This nickname is registered. Change your name or "
                            "you will be kicked."));
    EXPECT_THAT(game.join(5, "Ana"), IsEmpty());

    BotGame strict{{entry(false)}};
    strict.join(3, "Rico");
    EXPECT_THAT(strict.join(4, {.name = "Rico", .guid = "GUID-impostor"}),
                ElementsAre("clientkick 4"));
    strict.clients.connect("5", Client("GUID-Rico", "Rico"));  // the store does not answer
    EXPECT_THAT(strict.happen(strict.events.make("EVT_CLIENT_AUTH", Empty{}, 5)), IsEmpty());

    BotGame unique{{entry(true), {.name = "namechecker"}}};
    unique.join(3, "Rico");
    unique.leave(3);
    unique.join(4, "Troll");
    EXPECT_THAT(rename(unique, 4, "Rico"), IsEmpty());
    unique.clients.connect("3", Client("GUID-Rico", "Rico"));
    EXPECT_THAT(unique.happen(unique.events.make("EVT_CLIENT_AUTH", Empty{}, 3)), IsEmpty());
    EXPECT_THAT(unique.join(3, "Rico"), Contains("clientkick 4"));
    EXPECT_THAT(unique.join(5, {.name = "Rico", .guid = "GUID-admin"}, level::owner),
                Contains("clientkick 5"));
}

}  // namespace
}  // namespace qv
