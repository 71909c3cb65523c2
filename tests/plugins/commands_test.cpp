#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <chrono>

#include "base/build_id.h"
#include "base/text.h"
#include "bot/startup_sync.h"
#include "bot/wording.h"
#include "core/colors.h"
#include "model/level.h"
#include "plugins/bot_game.h"
#include "plugins/commands/command.h"

namespace qv {
namespace {

using test::BotGame;
using test::Commands;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::StartsWith;

const std::string refused = "tell 0 ^7You do not have permission to use this command";

// The caller in slot 0, three guests (two with similar names) and an admin.
struct ChatCommands : testing::Test {
    ChatCommands() {
        game.join(0, "Caller", level::user);
        game.join(1, {.name = "^1Ri^7co", .ip = "10.0.0.7", .team = Team::Red, .auth = "rico"});
        game.join(2, {.name = "Ana", .team = Team::Blue});
        game.join(3, {.name = "Anabel", .team = Team::Blue});
        game.join(4, "Chief", level::senior_admin);
        game.storage->save_alias(game.player(2).id, "FormerAna");
    }

    void give_caller(std::uint32_t level) {
        game.clients.update("0", [&](Client& client) { client.group_bits = bits_of_level(level); });
    }
    Commands say_as(std::uint32_t level, std::string_view line) {
        give_caller(level);
        return game.say(0, line);
    }
    BotGame game{{{.name = "admin",
                   .settings = Json{{"spam_messages", {{"ts", "^2Join our voice server"}}}}}}};
};

TEST_F(ChatCommands, send_the_expected_commands) {
    struct Case {
        std::uint32_t level;
        const char* line;
        Commands commands;
    };
    using namespace level;
    const Case cases[] = {
        // player arguments
        {moderator, "!slap 1", {"slap 1", "tell 0 ^7Slapped ^3^1Ri^7co"}},
        {moderator, "!SLAP RICO", {"slap 1", "tell 0 ^7Slapped ^3^1Ri^7co"}},
        {moderator, "!slap ana", {"slap 2", "tell 0 ^7Slapped ^3Ana"}},
        {moderator, "!slap nab", {"slap 3", "tell 0 ^7Slapped ^3Anabel"}},
        {moderator,
         "!slap an",
         {"tell 0 ^7Multiple matches for ^3an^7. Be more specific.",
          "tell 0 ^7[^22^7] Ana^7, ^7[^23^7] Anabel^7"}},
        {moderator, "!slap ^4R^2ic", {"slap 1", "tell 0 ^7Slapped ^3^1Ri^7co"}},
        {moderator, "!slap ^1", {"tell 0 ^7No player found matching ^3^1"}},
        {moderator, "!slap zoe", {"tell 0 ^7No player found matching ^3zoe"}},
        {moderator, "!slap 9", {"tell 0 ^7No player found matching ^39"}},
        {moderator, "!slap", {"tell 0 Usage: !slap <player>"}},
        {moderator, "!slap chief", {"tell 0 ^3Chief ^7has a higher level than you"}},
        // reply channels
        {moderator, "@slap 1", {"slap 1", "say ^7Slapped ^3^1Ri^7co"}},
        {moderator, "&slap 1", {"slap 1", "bigtext \"^7Slapped ^3^1Ri^7co\""}},
        {guest, "!slap 1", {refused}},
        {guest, "&leveltest spam", {"tell 0 ^7No player found matching ^3spam"}},
        {moderator, "@slap", {"tell 0 Usage: !slap <player>"}},
        {super_admin, "!nosuchthing", {}},
        {super_admin, "slap 1", {}},
        {super_admin, "!", {}},
        {super_admin, "", {}},
        // information
        {guest,
         "!qv",
         {"tell 0 ^7Quorvane ^2" + std::string(version()) + " ^7(build " +
          std::string(build_hash()) + ")"}},
        {guest, "!leveltest", {"tell 0 ^3Caller ^7is Guest (level ^20^7)"}},
        {guest, "!leveltest chief", {"tell 0 ^3Chief ^7is Full Admin (level ^260^7)"}},
        {user, "!regulars", {"tell 0 ^7Regulars: ^7[^24^7] Chief^7"}},
        {moderator,
         "!admins",
         {"tell 0 ^7Admins: ^7[^20^7] Caller^7 (^220^7), "
          "^7[^24^7] Chief^7 (^260^7)"}},
        {moderator, "!find nab", {"tell 0 ^7[^23^7] Anabel^7"}},
        {moderator, "!lookup anab", {"tell 0 ^2@4 ^7Anabel^7, online in slot ^23^7"}},
        {moderator, "!seen ana", {"tell 0 ^3Ana ^7is online"}},
        {moderator, "!seen formerana", {"tell 0 ^3Ana ^7is online"}},
        {moderator,
         "!ident rico",
         {"tell 0 ^3^1Ri^7co^7: stored auth rico, current auth rico, IP 10.0.0.7"}},
        {moderator, "!warntest too loud", {"tell 0 ^1WARNING: ^7too loud"}},
        {moderator, "!poke ana", {"tell 2 ^3Caller ^7pokes you: wake up!", "tell 0 ^7Poked ^3Ana"}},
        {admin, "!spams", {"tell 0 ^7Messages: ^3ts"}},
        {admin, "!spam TS", {"say ^2Join our voice server"}},
        {senior_admin, "!say hello  all", {"say hello  all"}},
        {senior_admin, "!scream say \"hello\"", {"bigtext \"say 'hello'\""}},
        // maps
        {super_admin,
         "!maps",
         {"fdir *.bsp",
          "tell 0 ^7Maps (^23^7): ut4_abbey ut4_casa "
          "ut4_turnpike"}},
        {super_admin,
         "!map turn",
         {"fdir *.bsp", "say ^7Changing map to ^2ut4_turnpike^7...", "map ut4_turnpike"}},
        {super_admin,
         "!map ut4_",
         {"fdir *.bsp", "tell 0 ^7Multiple matches for ^3ut4_^7. Be more specific.",
          "tell 0 ut4_abbey, ut4_casa, ut4_turnpike"}},
        {super_admin,
         "!map casa;quit",
         {"fdir *.bsp", "tell 0 ^7No map found matching ^3casa;quit"}},
        {senior_admin,
         "!setnextmap abbey",
         {"fdir *.bsp", "set g_nextmap \"ut4_abbey\"", "tell 0 ^7Next map set to ^2ut4_abbey"}},
        {super_admin, "!nextmap", {"g_nextmap", "tell 0 ^7Next map: ^2ut4_abbey"}},
        {super_admin, "!maprotate", {"cyclemap"}},
        // the match
        {moderator,
         "!swap rico ana",
         {"forceteam 1 blue", "forceteam 2 red", "tell 0 ^7Swapped ^3^1Ri^7co ^7and ^3Ana"}},
        {moderator, "!swap rico anabel", {"tell 0 ^7The players must be on different teams"}},
        {moderator,
         "!force ana spec",
         {"forceteam 2 spectator",
          "tell 0 ^7Moved ^3Ana ^7to "
          "spectator"}},
        {moderator, "!force ana nowhere", {"tell 0 Usage: !force <player> <red|blue|spec|free>"}},
        {moderator, "!nuke ana", {"nuke 2", "tell 0 ^7Nuked ^3Ana"}},
        {admin, "!shuffleteams", {"shuffleteams", "tell 0 ^7Teams shuffled"}},
        {senior_admin, "!gear FLMN", {"g_gear FLMN", "tell 0 ^7Forbidden gear set to ^2FLMN"}},
        {senior_admin, "!gear 0", {"g_gear 0", "tell 0 ^7Forbidden gear set to ^20"}},
        {senior_admin, "!gear none", {"g_gear 0", "tell 0 ^7Forbidden gear set to ^20"}},
        {senior_admin, "!gear FL MN", {"tell 0 Usage: !gear <gear_string>"}},
        {senior_admin, "!gear F;quit", {"tell 0 Usage: !gear <gear_string>"}},
        {admin,
         "!muteall",
         {"mute 1 3600", "mute 2 3600", "mute 3 3600",
          "tell 0 ^7Everyone below moderator is muted"}},
        {admin, "!muteall", {"unmute 1", "unmute 2", "unmute 3", "tell 0 ^7Everyone is unmuted"}},
        // guards against mistakes
        {senior_admin, "!ban caller", {"tell 0 ^7You cannot use this command on yourself"}},
        {admin, "!mute 0", {"tell 0 ^7You cannot use this command on yourself"}},
        {admin,
         "!tempban ana 2hours",
         {"tell 0 ^32hours ^7is not a duration: use 30m, 2h, 1d or 1w"}},
        // process controls
        {super_admin, "!die", {"tell 0 ^7This command is not available on this bot"}},
        // as another player
        {super_admin, "!runas chief slap rico", {"slap 1", "tell 0 ^7Slapped ^3^1Ri^7co"}},
        {super_admin, "!runas ana !slap rico", {refused}},
        {super_admin, "!runas ana stats", {"tell 0 ^7Cannot run ^3stats ^7as another player"}},
    };
    for (const Case& c : cases) {
        EXPECT_EQ(say_as(c.level, c.line), c.commands) << c.level << " " << c.line;
    }
}

TEST_F(ChatCommands, do_not_reach_another_player_when_the_named_one_has_just_left) {
    game.join(5, "Ricochet");
    game.leave(1);
    game.join(1, "Zed");
    game.leave(1);
    const auto say = [&](std::string_view line) { return say_as(level::senior_admin, line); };
    EXPECT_THAT(say("!ban RICO"), ElementsAre("tell 0 ^3RICO ^7has already left"));
    EXPECT_THAT(say("!seen rico"), ElementsAre(HasSubstr("Ri^7co ^7was last seen")));
    EXPECT_THAT(say("!slap ric"), ElementsAre("slap 5", "tell 0 ^7Slapped ^3Ricochet"));
    game.join(6, "^1Ri^7co");
    EXPECT_THAT(say("!ban rico"), Contains("clientkick 6"));
    game.leave(2);
    game.join(2, {.name = "[QV]Ana", .guid = "GUID-Ana"});
    EXPECT_THAT(say("!slap ana"), ElementsAre(HasSubstr("Multiple matches"), HasSubstr("QV")))
        << "Ana has returned under another name";
    game.leave(2);
    game.join(2, {.name = "Lilith", .guid = "GUID-Ana"});
    EXPECT_THAT(say("!slap ana"), ElementsAre("tell 0 ^3ana ^7has already left"));
}

TEST_F(ChatCommands, do_not_take_a_longer_name_for_that_of_a_player_who_is_offline) {
    game.storage->save_client(Client("GUID-Chi", "^3Chi"));
    game.storage->save_client(Client("GUID-4", "4"));
    for (const char* line : {"!putgroup chi mod", "!notice CHI rude", "!baninfo chi"}) {
        EXPECT_THAT(say_as(level::super_admin, line),
                    ElementsAre("tell 0 ^7Multiple matches for ^3" + std::string(words(line)[1]) +
                                    "^7. Be more specific.",
                                "tell 0 ^7[^24^7] Chief^7, ^2@6 ^7^3Chi^7"))
            << line;
    }
    for (const char* line : {"!seen chie", "!seen 4", "!seen @5"}) {
        EXPECT_THAT(say_as(level::super_admin, line), ElementsAre("tell 0 ^3Chief ^7is online"));
    }
    game.leave(4);
    EXPECT_THAT(say_as(level::super_admin, "!putgroup 4 mod"),
                ElementsAre("tell 0 ^7No player found matching ^34"));
}

TEST_F(ChatCommands, help_lists_exactly_what_a_level_may_use) {
    for (const std::uint32_t level : {0u, 1u, 2u, 20u, 40u, 60u, 80u, 100u}) {
        Commands expected;
        for (const Command& command : all_commands()) {
            if (command.level <= level) expected.push_back("!" + std::string(command.name()));
        }
        Commands listed;
        for (const std::string& line : say_as(level, "!help")) {
            EXPECT_LE(line.size(), 130u);
            const std::string plain = strip_colors(line);
            for (const std::string_view word : words(plain)) {
                if (word.starts_with('!')) listed.emplace_back(word);
            }
        }
        EXPECT_EQ(listed, expected) << level;
    }
}

TEST_F(ChatCommands, store_their_penalties) {
    using namespace std::chrono_literals;
    struct Case {
        const char* line;
        Commands commands;
        Penalty penalty;
        std::optional<std::chrono::seconds> lasts = {};
    };
    const auto penalty = [](PenaltyType type, std::string reason,
                            std::optional<std::int64_t> duration = {}) {
        Penalty result;
        result.penalty_type = type;
        result.reason = std::move(reason);
        result.duration = duration;
        return result;
    };
    const Case cases[] = {
        {"!warn ana camping",
         {"tell 2 ^1WARNING: ^7camping", "tell 0 ^7Warned ^3Ana^7: camping"},
         penalty(PenaltyType::Warning, "camping")},
        {"!notice ana shares her account",
         {"tell 0 ^7Notice added for ^3Ana^7: shares her account"},
         penalty(PenaltyType::Notice, "shares her account")},
        {"!mute ana 30",
         {"mute 2 30", "tell 0 ^7Muted ^3Ana ^7for ^230s"},
         penalty(PenaltyType::Mute, "Muted by an admin", 30),
         30s},
        {"!kick ana",
         {"clientkick 2", "tell 0 ^7Kicked ^3Ana^7: Kicked by an admin"},
         penalty(PenaltyType::Kick, "Kicked by an admin")},
        {"!spank ana rude",
         {"say ^3Ana ^7was spanked: rude", "clientkick 2", "tell 0 ^7Spanked ^3Ana^7: rude"},
         penalty(PenaltyType::Kick, "rude")},
        {"!tempban ana 2h wallhack",
         {"clientkick 2", "tell 0 ^7Banned ^3Ana ^7for ^22h^7: wallhack"},
         penalty(PenaltyType::TempBan, "wallhack", 120),
         2h},
        {"!tempban ana rude",
         {"clientkick 2", "tell 0 ^7Banned ^3Ana ^7for ^21h^7: rude"},
         penalty(PenaltyType::TempBan, "rude", 60),
         1h},
        {"!ban ana cheating",
         {"banclient 2", "clientkick 2", "tell 0 ^7Banned ^3Ana^7: cheating"},
         penalty(PenaltyType::Ban, "cheating")},
    };
    for (const Case& c : cases) {
        game.join(2, {.name = "Ana", .guid = std::string("GUID of ") + c.line});
        const std::int64_t ana = game.player(2).id;
        EXPECT_EQ(say_as(level::super_admin, c.line), c.commands) << c.line;
        const std::vector<Penalty> stored = game.storage->get_penalties(ana, std::nullopt);
        ASSERT_EQ(stored.size(), 1u) << c.line;
        const Penalty& latest = stored.front();
        EXPECT_EQ(latest.penalty_type, c.penalty.penalty_type) << c.line;
        EXPECT_EQ(latest.reason, c.penalty.reason) << c.line;
        EXPECT_EQ(latest.duration, c.penalty.duration) << c.line;
        EXPECT_EQ(latest.admin_id, game.player(0).id) << c.line;
        EXPECT_FALSE(latest.inactive) << c.line;
        ASSERT_EQ(latest.time_expire.has_value(), c.lasts.has_value()) << c.line;
        if (c.lasts) {
            EXPECT_NEAR((*latest.time_expire - now()) / 1s, *c.lasts / 1s, 5) << c.line;
        }
    }
}

TEST_F(ChatCommands, announce_warnings_kicks_and_bans_as_events) {
    say_as(level::super_admin, "!warn ana camping");
    say_as(level::super_admin, "!ban ana cheating");
    std::vector<std::string> seen;
    for (const Event& event : game.forwarded) {
        if (event.client_id == 2 && event.text()) {
            seen.push_back(std::string(game.events.get_key(event.event_type)) + " " +
                           *event.text());
        }
    }
    EXPECT_THAT(seen,
                testing::IsSupersetOf({"EVT_CLIENT_WARN camping", "EVT_CLIENT_BAN cheating"}));
}

TEST_F(ChatCommands, count_and_lift_warnings) {
    give_caller(level::moderator);
    for (const char* reason : {"one", "two", "three"})
        game.say(0, "!warn ana " + std::string(reason));
    EXPECT_THAT(game.say(0, "!warninfo ana"),
                ElementsAre("tell 0 ^3Ana ^7has ^23 ^7active warning(s)"));
    game.say(0, "!warnremove ana");
    EXPECT_THAT(game.say(0, "!warns ana"),
                ElementsAre("tell 0 ^3Ana ^7has ^22 ^7warning(s):", HasSubstr("UTC: two"),
                            HasSubstr("UTC: one")));
    EXPECT_THAT(game.say(0, "!clear ana"),
                ElementsAre("tell 0 ^7Cleared ^22 ^7warning(s) of ^3Ana"));
    EXPECT_THAT(game.say(0, "!warns ana"), ElementsAre("tell 0 ^3Ana ^7has no warnings"));
}

TEST_F(ChatCommands, spare_admins_when_they_act_on_everyone) {
    EXPECT_THAT(say_as(level::senior_admin, "!kickall"),
                ElementsAre("clientkick 1", "clientkick 2", "clientkick 3",
                            "tell 0 ^7Kicked ^23 ^7player(s)"));
    for (const int slot : {1, 2, 3}) game.join(slot, "Newcomer");
    EXPECT_THAT(say_as(level::senior_admin, "!banall bots"),
                ElementsAre("banclient 1", "clientkick 1", "banclient 2", "clientkick 2",
                            "banclient 3", "clientkick 3", "tell 0 ^7Banned ^23 ^7player(s)"));
}

TEST_F(ChatCommands, keep_the_joining_order_across_a_map_change) {
    game.play([](auto& server) { server.leave(1); });
    game.join(5, {.name = "Early", .team = Team::Blue});
    game.join(1, {.name = "Late", .team = Team::Blue});
    game.play([](auto& server) { server.change_map("ut4_abbey"); });
    game.play([&](auto&) { synchronize(game.bot, standalone_wording); });  // as !rebuild does
    EXPECT_THAT(say_as(level::moderator, "!teams"),
                ElementsAre("forceteam 1 red", "forceteam 5 red",
                            "tell 0 ^7Moved ^3Late ^7to red, ^3Early ^7to red"));
}

TEST_F(ChatCommands, force_the_vote_that_is_running) {
    struct Case {
        const char* vote;
        Commands commands;
    };
    const Case cases[] = {
        {"map ut4_casa", {"veto", "map ut4_casa", "tell 0 ^7Passed: ^3map ut4_casa"}},
        {"map ut4_moon",
         {"veto", "map ut4_moon",
          "tell 0 ^1The game server refused: No map found matching 'ut4_moon'"}},
        {"nextmap ut4_casa",
         {"veto", "set g_nextmap \"ut4_casa\"", "tell 0 ^7Passed: ^3nextmap ut4_casa"}},
        {"cyclemap", {"veto", "cyclemap", "tell 0 ^7Passed: ^3cyclemap"}},
        {"kick 2", {"veto", "clientkick 2", "tell 0 ^7Passed: ^3kick 2"}},
        {"clientkickreason \"1\"",
         {"veto", "clientkick 1", "tell 0 ^7Passed: ^3clientkickreason \"1\""}},
        {"g_nextmap ut4_casa",
         {"veto", "set g_nextmap \"ut4_casa\"", "tell 0 ^7Passed: ^3g_nextmap ut4_casa"}},
        {"kick 4", {"veto", "tell 0 ^3Chief ^7has a higher level than you"}},
        {"map ut4_casa;quit",
         {"veto", "tell 0 ^7The vote is cancelled: ^3map ut4_casa;quit ^7cannot be forced"}},
        {"g_gravity 1",
         {"veto", "tell 0 ^7The vote is cancelled: ^3g_gravity 1 ^7cannot be forced"}},
    };
    EXPECT_THAT(say_as(level::admin, "!forcevote yes"), ElementsAre("tell 0 ^7No vote is running"));
    for (const Case& c : cases) {
        game.play([&](auto& server) { server.call_vote(3, c.vote); });
        EXPECT_EQ(say_as(level::admin, "!forcevote yes"), c.commands) << c.vote;
    }
    game.join(2, "Ana");
    game.play([](auto& server) { server.call_vote(3, "kick 2"); });
    game.leave(2);
    game.join(5, "Ana");
    EXPECT_EQ(say_as(level::admin, "!forcevote yes"),
              (Commands{"veto", "clientkick 5", "tell 0 ^7Passed: ^3kick 2"}));
    game.join(1, "Ana");
    game.join(2, "Ana");  // her game crashed; the server still shows her in the old slot
    game.play([](auto& server) { server.call_vote(3, "kick 2"); });
    EXPECT_THAT(say_as(level::admin, "!forcevote yes"), Contains("clientkick 2"));
    game.join(2, {.name = "Ana", .has_guid = false});
    game.play([](auto& server) { server.call_vote(3, "kick 2"); });
    game.leave(2);
    game.join(2, "Newcomer");
    EXPECT_THAT(say_as(level::admin, "!forcevote yes"),
                ElementsAre("veto", "tell 0 ^7That player has left"));
    game.play([](auto& server) { server.call_vote(3, "cyclemap"); });
    EXPECT_THAT(say_as(level::admin, "!forcevote no"),
                ElementsAre("veto", "tell 0 ^7Vote cancelled"));
    EXPECT_THAT(say_as(level::admin, "!forcevote yes"), ElementsAre("tell 0 ^7No vote is running"));
    game.play([](auto& server) {
        server.call_vote(3, "map ut4_abbey");
        server.change_map("ut4_abbey");  // passed
    });
    EXPECT_THAT(say_as(level::admin, "!forcevote yes"), ElementsAre("tell 0 ^7No vote is running"));
}

// Rights

struct Rights : testing::Test {
    std::uint32_t stored_level(const std::string& name) {
        return game.storage->get_client_by_guid("GUID-" + name).value().level();
    }
    BotGame game;
};

TEST_F(Rights, iamgod_works_only_once) {
    game.join(0, "First");
    game.join(1, "Second");
    EXPECT_THAT(game.say(0, "!iamgod"), ElementsAre("tell 0 ^2You are now a Super Admin"));
    EXPECT_THAT(game.say(1, "!iamgod"),
                ElementsAre("tell 1 ^7You do not have permission to use this command"));
    EXPECT_EQ(game.player(0).level(), 100u);
    EXPECT_EQ(stored_level("First"), 100u);
    EXPECT_EQ(stored_level("Second"), 0u);
    EXPECT_THAT(game.say(0, "!iamgod"),
                ElementsAre("tell 0 ^7You do not have permission to use this command"));
}

TEST_F(Rights, are_stored_and_apply_at_once) {
    struct Case {
        const char* line;
        std::uint32_t level;  // of the player afterwards
    };
    game.join(0, "Boss", level::super_admin);
    game.join(1, "Ana");
    game.say(1, "!register");
    EXPECT_EQ(stored_level("Ana"), 1u);
    for (const Case& c :
         {Case{"!makereg ana", 2}, Case{"!putgroup ana admin", 40}, Case{"!makereg ana", 40},
          Case{"!unreg ana", 40}, Case{"!ungroup ana mod", 40}, Case{"!ungroup ana admin", 0},
          Case{"!putgroup ana Senior Admin", 80}, Case{"!putgroup ana reg", 2},
          Case{"!putgroup ana superadmin", 2}, Case{"!putgroup ana nonsense", 2},
          Case{"!unreg ana", 1}}) {
        game.say(0, c.line);
        EXPECT_EQ(game.player(1).level(), c.level) << c.line;
        EXPECT_EQ(stored_level("Ana"), c.level) << c.line;
    }
}

TEST_F(Rights, cannot_be_stored_by_an_admin_whom_another_bot_has_just_demoted) {
    game.join(0, "Boss", level::super_admin);
    game.storage->set_client_group_bits(game.player(0).id, 0);
    EXPECT_THAT(game.say(0, "!putgroup boss senioradmin"), ElementsAre(HasSubstr("permission")));
    EXPECT_EQ(stored_level("Boss"), 0u);
}

TEST_F(Rights, are_those_of_the_issuer) {
    game.join(0, "Boss", level::super_admin);
    game.leave(0);
    // The bot reads these lines only after the boss is back in the slot.
    const Commands commands = game.play([](auto& server) {
        server.join(0, {.name = "Troll", .guid = "GUID-Troll"});
        server.say(0, "!say obey me");
        server.leave(0);
        server.join(0, {.name = "Boss", .guid = "GUID-Boss"});
        server.say(0, "!say hello");
    });
    EXPECT_THAT(commands, ElementsAre("say hello")) << "nor does the boss get the troll's refusal";
}

TEST_F(Rights, of_the_last_owner_cannot_be_lowered_by_himself) {
    game.join(0, "Boss");
    game.join(1, "Ana");
    game.say(0, "!iamgod");
    for (const char* line : {"!ungroup boss superadmin", "!putgroup boss mod"}) {
        EXPECT_THAT(game.say(0, line),
                    ElementsAre("tell 0 ^7Only another Super Admin can lower your level"));
    }
    game.say(1, "!iamgod");
    EXPECT_EQ(stored_level("Boss"), 100u);
    EXPECT_EQ(stored_level("Ana"), 0u);
}

TEST_F(Rights, of_the_fleet_are_not_taken_or_overridden_in_the_game) {
    game.join(0, "Boss");
    game.join(1, "Friend");
    game.join(2, "Owner");
    game.join(3, "Ana", level::admin);
    game.join(4, "Rico", level::admin);
    game.join(5, "Stranger");
    game.join(6, "Lowered", level::senior_admin);
    for (const int slot : {2, 3, 4}) game.leave(slot);
    Penalty ban;
    ban.penalty_type = PenaltyType::Ban;
    ban.client_id = game.storage->get_client_by_guid("GUID-Owner").value().id;
    game.storage->save_penalty(ban);
    game.clients.set_fleet_rights({.group_bits = {{"GUID-Boss", bits_of_level(80)},
                                                  {"GUID-Friend", bits_of_level(80)},
                                                  {"GUID-Owner", bits_of_level(100)},
                                                  {"GUID-Ana", bits_of_level(60)},
                                                  {"GUID-Lowered", bits_of_level(40)},
                                                  {"GUID-Rico", bits_of_level(40)}}});
    struct Case {
        const char* line;
        const char* reply;  // part of its last line
        const char* player;
        std::uint32_t stored;
    };
    for (const Case& c :
         std::vector<Case>{{"!makereg owner", "higher level than you", "Owner", 0},
                           {"!putgroup owner guest", "higher level than you", "Owner", 0},
                           {"!unban owner", "higher level than you", "Owner", 0},
                           {"!putgroup boss senioradmin", "master's web interface", "Boss", 0},
                           {"!makereg boss", "master's web interface", "Boss", 0},
                           {"!runas friend putgroup boss mod", "master's web interface", "Boss", 0},
                           {"!putgroup boss user", "Fleet level ^280 ^7stays", "Boss", 1},
                           {"!ungroup ana admin", "Fleet level ^260 ^7stays", "Ana", 0},
                           {"!ungroup ana fulladmin", "Fleet level ^260 ^7stays", "Ana", 0},
                           {"!putgroup ana fulladmin", "is now in the group", "Ana", 60},
                           {"!ungroup rico admin", "Fleet level ^240 ^7stays", "Rico", 0},
                           {"!ungroup lowered fulladmin", "Fleet level ^240 ^7stays", "Lowered", 0},
                           {"!runas stranger iamgod", "master's web interface", "Stranger", 0},
                           {"!runas stranger register", "now registered", "Stranger", 1}}) {
        const Commands reply = game.say(0, c.line);
        ASSERT_FALSE(reply.empty()) << c.line;
        EXPECT_THAT(reply.back(), HasSubstr(c.reply)) << c.line;
        EXPECT_EQ(stored_level(c.player), c.stored) << c.line;
    }
}

TEST_F(Rights, are_revoked_in_every_slot_of_a_player) {
    game.join(0, "Boss", level::super_admin);
    game.join(1, "Ana", level::moderator);
    game.join(2, "Ana");  // her game crashed; the server still shows her in the old slot
    game.say(0, "!ungroup @2 mod");
    EXPECT_EQ(game.player(1).level(), 0u);
    EXPECT_EQ(game.player(2).level(), 0u);
}

TEST_F(Rights, masks_hide_a_level_without_changing_it) {
    game.join(0, "Boss", level::super_admin);
    game.join(1, "Spy", level::admin);
    game.say(0, "!mask spy 2");
    EXPECT_THAT(game.say(0, "!admins"), ElementsAre(HasSubstr("Spy^7 (^22^7)")));
    game.say(0, "!mask spy 0");
    EXPECT_THAT(game.say(0, "!admins"), ElementsAre(testing::Not(HasSubstr("Spy"))));
    EXPECT_THAT(game.say(0, "!mask spy 60"),
                ElementsAre("tell 0 ^7A mask cannot be above the real level, ^240"));
    EXPECT_THAT(game.say(1, "!muteall"), Contains("tell 1 ^7Everyone below moderator is muted"));
    game.say(0, "!unmask spy");
    EXPECT_THAT(game.say(0, "!admins"), ElementsAre(HasSubstr("Spy^7 (^240^7)")));
}

// Bans

TEST(Bans, keep_players_out_until_they_end) {
    BotGame game;
    game.join(0, "Boss", level::super_admin);
    game.join(1, "Ana");
    game.say(0, "!tempban ana 1h wallhack");
    EXPECT_THAT(
        game.join(5, {.name = "Innocent", .guid = "GUID-Ana"}),
        ElementsAre(StartsWith("tell 5 ^1You are banned from this server: ^7wallhack (until 20"),
                    "clientkick 5"));
    EXPECT_EQ(game.clients.count(), 1u);

    // The ban is over.
    Penalty ban = game.storage->get_last_bans(1).at(0);
    game.storage->disable_all_penalties_of_type(ban.client_id, PenaltyType::TempBan);
    ban.id = 0;
    ban.time_expire = now() - std::chrono::seconds(1);
    game.storage->save_penalty(ban);
    EXPECT_THAT(game.join(5, "Ana"), IsEmpty());
}

TEST(Bans, are_lifted_by_name) {
    BotGame game;
    game.join(0, "Boss", level::super_admin);
    game.join(1, "Ana");
    game.join(2, "Anabel");
    EXPECT_THAT(game.say(0, "!unban an"), ElementsAre("tell 0 ^7Nobody matching ^3an ^7is banned"));
    game.say(0, "!ban anabel cheating");
    EXPECT_THAT(game.say(0, "!baninfo anabel"),
                ElementsAre("tell 0 ^3Anabel^7: cheating (permanent)"));
    EXPECT_THAT(game.say(0, "!lastbans"), ElementsAre(HasSubstr("^3Anabel^7: cheating")));
    EXPECT_THAT(game.say(0, "!unban an"),
                ElementsAre("unbanuser Anabel", "tell 0 ^7Unbanned ^3Anabel"));
    EXPECT_THAT(game.join(2, "Anabel"), IsEmpty());
}

TEST(Bans, of_coloured_names_are_lifted_without_the_colours) {
    BotGame game;
    game.join(0, "Boss", level::super_admin);
    game.join(1, "^1Ri^7co");
    game.say(0, "!ban rico cheating");
    EXPECT_THAT(game.say(0, "!unban rico"),
                ElementsAre("unbanuser ^1Ri^7co", "tell 0 ^7Unbanned ^3^1Ri^7co"));
    EXPECT_THAT(game.say(0, "!lastbans"),
                ElementsAre("tell 0 ^2@2 ^3^1Ri^7co^7: cheating (lifted)"));
}

TEST(Bans, are_reported_as_kicks_without_a_database_id) {
    BotGame game;
    game.join(0, "Boss", level::super_admin);
    game.join(1, "Ghost");
    game.clients.update("1", [](Client& player) { player.id = 0; });
    EXPECT_THAT(game.say(0, "!tempban ghost 1d cheating"),
                ElementsAre("clientkick 1", "tell 0 ^7Only kicked ^3Ghost^7: cheating",
                            "tell 0 ^1The ban could not be stored"));
}

TEST(Bans, are_reported_as_kicks_when_the_store_fails) {
    BotGame game;
    game.join(0, "Boss", level::super_admin);
    game.join(1, "Ana");
    game.storage->shutdown();
    EXPECT_THAT(game.say(0, "!ban ana"),
                ElementsAre("banclient 1", "clientkick 1",
                            "tell 0 ^7Only kicked ^3Ana^7: Banned by an admin",
                            "tell 0 ^1The ban could not be stored"));
}

}  // namespace
}  // namespace qv
