// A player cannot choose who they are, and penalties hit the right player.

#include <fmt/format.h>
#include <gmock/gmock.h>

#include "base/log.h"
#include "bot/poller.h"
#include "bot/startup_sync.h"
#include "model/alias.h"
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
using testing::Not;
using testing::StartsWith;

struct Identity : testing::Test {
    Identity() {
        game.join(0, "Boss", level::owner);
        game.join(1, {.name = "Eve", .team = Team::Red});
    }
    Commands log_line(std::string_view line) {
        return game.play([&](GameServer& server) { server.write_log(line); });
    }
    void store_ban(const char* guid) {
        Penalty ban;
        ban.penalty_type = PenaltyType::Ban;
        ban.client_id = game.storage->get_client_by_guid(guid).value().id;
        game.storage->save_penalty(ban);
    }

    BotGame game{{{.name = "login"}}};
};

TEST_F(Identity, is_not_changed_by_later_userinfo) {
    log_line(R"(ClientUserinfo: 1 \ip\10.0.0.2:27960\name\Eve\cl_guid\GUID-Boss\t\2\n\Boss)");
    EXPECT_EQ(game.player(1).guid, "GUID-Eve");
    EXPECT_EQ(game.player(1).level(), 0u);
    EXPECT_EQ(game.player(1).team, Team::Red);
    EXPECT_EQ(game.player(1).name, "Eve");
}

TEST_F(Identity, is_the_first_guid_of_the_first_userinfo_line) {
    game.join(2, {.name = "Mallory", .guid = R"(GUID-Mallory\cl_guid\GUID-Boss)"});
    EXPECT_EQ(game.player(2).guid, "GUID-Mallory");

    // She connects with her own GUID and has switched to another when "dumpuser" is answered.
    store_ban("GUID-Eve");
    game.leave(1);
    game.server.join(1, {.name = "Eve", .guid = "GUID-Eve"});
    game.server.change_guid(1, "THROW-AWAY");
    EXPECT_THAT(game.play([](GameServer&) {}), Contains("clientkick 1"));
    EXPECT_FALSE(game.storage->get_client_by_guid("THROW-AWAY"));
}

TEST_F(Identity, survives_a_rebuild_of_the_player_table) {
    game.join(2, {.name = "a\n1 0 0 b 0 c 0 0\nd", .forged_keys = R"(\cl_guid\GUID-Mallory)"});
    game.play([](GameServer& server) { server.change_guid(1, "GUID-Boss"); });
    synchronize(game.bot, standalone_wording);
    EXPECT_EQ(game.player(1).guid, "GUID-Eve");

    // The rest of her own row completes the forged one.
    game.play([](GameServer& server) { server.rename(2, "a\n9 0 0 b"); });
    synchronize(game.bot, standalone_wording);
    EXPECT_EQ(game.player(2).guid, "GUID-Mallory");
}

// What makes the bot read the userinfo of a connected player again.
const std::pair<const char*, void (*)(BotGame&)> userinfo_readers[] = {
    {"join", [](BotGame&) {}},
    {"poller", [](BotGame& game) { Poller(game.bot, [](const Event&) {}).tick(3); }},
    {"rebuild", [](BotGame& game) { synchronize(game.bot, standalone_wording); }},
    {"map change",
     [](BotGame& game) { game.play([](GameServer& server) { server.change_map("ut4_abbey"); }); }},
    {"poller again", [](BotGame& game) { Poller(game.bot, [](const Event&) {}).tick(3); }},
};

TEST_F(Identity, keeps_the_validated_account_for_the_connection) {
    game.join(2, {.name = "Mallory", .forged_keys = R"(\authl\boss)"});
    log_line(R"(AccountValidated: 2 - mallory - -1 - "")");
    for (const auto& [step, read_userinfo] : userinfo_readers) {
        read_userinfo(game);
        EXPECT_EQ(game.player(2).auth, "mallory") << step;
        EXPECT_EQ(game.player(2).authl, "mallory") << step;
        EXPECT_EQ(game.storage->get_client_by_guid("GUID-Mallory")->auth, "mallory") << step;
    }

    game.server.crash_and_restart();
    game.join(2, {.name = "Newcomer", .has_guid = false});
    EXPECT_EQ(game.player(2).auth, "");
    log_line(R"(AccountValidated: 2 - newcomer - -1 - "")");
    game.server.crash_and_restart();
    game.join(2, "Brother");
    EXPECT_EQ(game.player(2).auth, "") << "another port of the same network";
}

TEST_F(Identity, has_the_name_that_players_see) {
    game.join(2, {.name = "Mallory", .forged_keys = R"(\name \Hidden)"});
    game.join(3, {.name = "Trudy", .forged_keys = R"(\NAME\Trudy\name\Hidden)"});
    for (const auto& [step, read_userinfo] : userinfo_readers) {
        read_userinfo(game);
        EXPECT_EQ(game.player(2).display_name(), "Mallory") << step;
        EXPECT_EQ(game.storage->get_client_by_guid("GUID-Mallory")->name, "Mallory") << step;
        EXPECT_EQ(game.storage->get_client_by_guid("GUID-Trudy")->name, "Trudy") << step;
    }
    EXPECT_THAT(game.say(0, "!kick mallory"), Contains("clientkick 2"));

    // The game removes blanks, but the player's own userinfo keeps them.
    game.join(4, {.name = "Old Dan Cat", .guid = "GUID-Dan"});
    for (const auto& [step, read_userinfo] : userinfo_readers) {
        read_userinfo(game);
        EXPECT_EQ(game.player(4).display_name(), "OldDanCat") << step;
    }
    EXPECT_EQ(game.storage->get_client_by_guid("GUID-Dan")->name, "OldDanCat");
    EXPECT_THAT(game.say(0, "!kick olddan"), Contains("clientkick 4"));
}

TEST_F(Identity, has_the_name_that_the_player_took_last) {
    game.play([](GameServer& server) { server.rename(1, "Lilith"); });
    game.play([](GameServer& server) { server.change_map("ut4_abbey"); });
    game.leave(1);
    const Client eve = game.storage->get_client_by_guid("GUID-Eve").value();
    EXPECT_EQ(eve.name, "Lilith");
    EXPECT_EQ(game.storage->get_aliases(eve.id).size(), 2u);
}

TEST_F(Identity, can_be_missing) {
    game.join(2, {.name = "Rico", .guid = "GUID-Rico", .has_guid = false});
    for (const auto& [step, read_userinfo] : userinfo_readers) {
        read_userinfo(game);
        EXPECT_EQ(game.player(2).name, "Rico") << step;
        EXPECT_EQ(game.player(2).guid, "") << step;
    }
    game.clients.disconnect("2");
    synchronize(game.bot, standalone_wording);
    EXPECT_EQ(game.player(2).name, "Rico") << "the bot has started after him";
    EXPECT_THAT(game.server.kicked_guids(), IsEmpty());
    EXPECT_THAT(game.server.commands("dumpuser"), IsEmpty());

    game.play([](GameServer& server) {
        server.change_userinfo(2, [](auto& rico) { rico.has_guid = true; });
    });
    EXPECT_EQ(game.player(2).guid, "GUID-Rico");

    game.join(3, {.name = "Ana", .has_guid = false});
    // Her client crashes, and the game gives her the same slot again without a disconnect.
    game.join(3, game.server.player(3).value());
    EXPECT_THAT(game.say(3, "!help"), Contains(StartsWith("tell 3 ")));
    EXPECT_THAT(game.say(0, "!kick ana"), Contains("clientkick 3"));
}

TEST_F(Identity, is_not_inherited_from_a_player_of_the_same_network) {
    const std::string ip = game.server.player(0).value().ip;
    game.server.crash_and_restart();  // logs no disconnect
    game.join(0, {.name = "Guest", .ip = ip, .has_guid = false});
    EXPECT_EQ(game.player(0).guid, "");
    EXPECT_EQ(game.player(0).level(), level::guest);
}

TEST_F(Identity, cannot_be_spelled_out_with_chat_commands) {
    game.join(2, {.name = "Rico", .guid = "0123456789ABCDEF0123456789FEDCBA"});
    for (const std::string command : {"!lookup ", "!seen ", "!aliases ", "!clientinfo "}) {
        EXPECT_THAT(game.say(0, command + "0123456789A"),
                    ElementsAre(HasSubstr("No player found")));
        EXPECT_THAT(game.say(0, command + "0123456789abcdef0123456789fedcba"),
                    Contains(HasSubstr("Rico")));
    }
    EXPECT_THAT(game.say(0, "!clientinfo rico"), Contains(testing::EndsWith("GUID ...FEDCBA")));
}

TEST_F(Identity, comes_from_the_log_without_a_dumpuser) {
    const std::string banned(full_guid_length, 'B');
    game.storage->save_client(Client(banned, "Troll"));
    store_ban(banned.c_str());
    game.join(2, {.name = "Rico", .gear = "GLAORWA", .armband = "255,0,0"});
    game.join(3, {.name = "Troll", .guid = banned});
    for (const auto& [step, read_userinfo] : userinfo_readers) read_userinfo(game);
    EXPECT_THAT(game.server.commands("dumpuser"), IsEmpty());
    EXPECT_THAT(game.server.kicked_guids(), ElementsAre(banned));
    EXPECT_EQ(game.player(2).gear, "GLAORWA");

    game.play([](GameServer& server) {
        server.change_userinfo(2, [](test::GamePlayer& rico) {
            rico.gear = "FRAORWA";
            rico.armband = "0,255,0";
        });
    });
    EXPECT_EQ(game.player(2).gear, "FRAORWA");
    EXPECT_EQ(game.player(2).armband, "0,255,0");
}

TEST_F(Identity, cannot_crash_the_game_server) {
    const std::string oversized(600, 'x');
    const auto change = [&](int slot, const std::string& forged_keys, const char* guid) {
        return game.play([&](GameServer& server) {
            server.change_userinfo(slot, [&](test::GamePlayer& player) {
                player.forged_keys = forged_keys;
                player.guid = guid;
            });
        });
    };
    for (const std::string& keys :
         {"\\x\\" + oversized, "\\" + oversized + "\\x", "\\password\\" + oversized}) {
        game.join(2, {.name = "Mallory", .forged_keys = keys});
        EXPECT_FALSE(game.server.player(2)) << keys;
        game.join(2, {.name = "Mallory"});
        change(2, keys, "GUID-Mallory");
        EXPECT_FALSE(game.server.player(2)) << keys;

        // An empty userinfo, logged as a disconnect, is replaced just before the bot asks.
        game.join(2, {.name = "Mallory", .has_userinfo = false});
        game.server.change_userinfo(2, [&](auto& player) { player.forged_keys = keys; });
        for (const auto& [step, read_userinfo] : userinfo_readers) read_userinfo(game);
        EXPECT_FALSE(game.server.player(2)) << keys;
    }
    EXPECT_THAT(game.server.slots(), ElementsAre(0, 1));

    // A line feed hides what follows from the log.
    game.join(2, {.name = "Mallory", .forged_keys = "\\x\\\n\\x\\" + oversized});
    for (const auto& [step, read_userinfo] : userinfo_readers) read_userinfo(game);
    EXPECT_EQ(game.server.crashes(), 0);
}

// So much userinfo leaves the server no space for the address.
TEST_F(Identity, cannot_be_hidden_with_a_long_userinfo) {
    store_ban("GUID-Eve");
    game.leave(1);
    game.join(1, {.name = "Eve", .has_userinfo = false});
    game.join(2, {.name = "", .guid = "NAMELESS", .has_guid = false});
    synchronize(game.bot, standalone_wording);
    Poller poller(game.bot, [](const Event&) {});
    for (int tick : {1, 2}) poller.tick(tick);
    game.rcon.flush(Priority::poll, std::chrono::seconds(30));
    EXPECT_THAT(game.server.kicked_guids(), ElementsAre("GUID-Eve"));
}

// The game cuts off the log line, and the next one follows without a line feed.
TEST_F(Identity, cannot_be_cut_off_from_a_long_userinfo) {
    const std::string guid(full_guid_length, 'E');
    const std::string filler = "\\x\\" + std::string(300, 'x') + "\\y\\" + std::string(300, 'y');
    for (std::size_t size = 250; size < 400; size += 10) {
        for (const char* key : {"\\z\\", "\\password\\"}) {
            game.join(2, {.name = "Eve",
                          .guid = guid,
                          .forged_keys = filler + key + std::string(size, 'z')});
            const std::string known = game.player(2).guid;
            EXPECT_TRUE(game.server.player(2) ? known == guid : known.empty()) << key << size;
            game.leave(2);
        }
    }
    EXPECT_THAT(game.server.kicked_guids(), testing::SizeIs(testing::Gt(10u)));
}

TEST_F(Identity, is_not_needed_for_a_bot) {
    game.play([](GameServer& server) {
        server.join(3, {.name = "One of the game's own bots", .ip = "bot"});
        server.change_guid(3, "");
    });
    for (const auto& [step, read_userinfo] : userinfo_readers) read_userinfo(game);
    EXPECT_THAT(game.server.commands("dumpuser"), IsEmpty());
    EXPECT_THAT(game.server.kicked_guids(), IsEmpty());
}

TEST_F(Identity, needs_no_name_for_the_ban_check) {
    game.storage->save_client(Client("NAMELESS", ""));
    store_ban("NAMELESS");
    EXPECT_THAT(game.join(2, {.name = "", .guid = "NAMELESS"}), Contains("clientkick 2"));
}

TEST_F(Identity, allows_a_colon_in_the_name) {
    game.join(2, "[a:b]: Rico:");
    EXPECT_THAT(game.say(2, "!setpassword s3cret"),
                ElementsAre("tell 2 ^2Password set successfully"));
    log_line("say: 9 un:known: !login s3cret");
    for (const Event& event : game.forwarded) {
        EXPECT_THAT(debug_text(event.data) + event.origin.chat_line, Not(HasSubstr("s3cret")));
    }
}

using Penalties = Identity;

TEST_F(Penalties, spare_the_next_occupant_of_the_slot) {
    const std::pair<const char*, std::size_t> cases[] = {
        {"!ban 2", 1}, {"!tempban 3", 1}, {"!kick 4", 0}, {"!mute 5", 0}};
    int slot = 1;
    for (const auto& [command, stored] : cases) {
        const std::string guid = std::string("GUID of ") + command;
        game.join(++slot, {.name = "Eve", .guid = guid});
        const Commands sent = game.play([&](GameServer& server) {
            server.say(0, command);
            server.leave(slot);
            server.join(slot, {.name = "Innocent"});
        });
        EXPECT_THAT(sent, ElementsAre(StartsWith("tell 0 "))) << command;
        const auto eve = game.storage->get_client_by_guid(guid).value();
        EXPECT_EQ(game.storage->get_penalties(eve.id, std::nullopt).size(), stored) << command;

        // Another admin types the same a moment later.
        EXPECT_THAT(game.say(0, command), ElementsAre(HasSubstr("has just left slot"))) << command;
    }
}

TEST(Kicks, are_not_stored_for_players_who_have_left) {
    BotGame game{
        {{.name = "censor",
          .settings =
              Json{{"bad_words", {"badger"}}, {"bad_names", {"^evil"}}, {"max_warnings", 1}}},
         {.name = "namechecker"}}};
    game.join(0, "Boss", level::owner);
    const std::function<void(GameServer&)> causes[] = {
        [](GameServer& server) { server.say(1, "badger"); },
        [](GameServer& server) { server.rename(1, "Evil"); },
        [](GameServer& server) { server.rename(1, "Player"); },
        [](GameServer& server) {
            server.call_vote(0, "kick 1");
            server.say(0, "!forcevote yes");
        },
    };
    for (const auto& cause : causes) {
        game.join(1, "Eve");
        const Commands sent = game.play([&](GameServer& server) {
            cause(server);
            server.leave(1);
        });
        EXPECT_THAT(sent, Not(Contains("clientkick 1")));
        EXPECT_THAT(game.penalties("Eve"), IsEmpty());
    }
}

// The web interface asks the game server who is in the slot.
TEST_F(Penalties, from_the_web_hit_players_whose_rows_a_name_hides_or_forges) {
    game.join(2, {.name = "Mallory\n  1     0   48 Eve^7    0 10.9.9.9:27960   1234 25000",
                  .forged_keys = R"(\cl_guid\GUID-Mallory)"});
    game.join(3, {.name = "a\n3 0 0 b 0 c 0 0\nd", .forged_keys = R"(\cl_guid\GUID-Trudy)"});
    game.play([&](GameServer&) {
        for (const int slot : {1, 2, 3}) game.bot.confirming().kick(game.player(slot), "");
    });
    EXPECT_THAT(game.server.slots(), ElementsAre(0));

    // "status" cuts off the name, and the player's router has given them another port.
    game.join(1, "The player with the longest name of all");
    game.server.change_userinfo(1, [](auto& player) { ++player.port; });
    EXPECT_EQ(game.bot.confirming().kick(game.player(1), ""), Delivery::answered);

    game.play([](GameServer& server) {
        server.join(1, {.name = "One of the game's own bots", .ip = "bot", .has_guid = false});
    });
    EXPECT_EQ(game.bot.confirming().kick(game.player(1), ""), Delivery::answered);
}

TEST_F(Penalties, for_a_joining_banned_player_spare_the_next_occupant) {
    store_ban("GUID-Eve");
    const Commands sent = game.play([](GameServer& server) {
        server.join(2, {.name = "Eve", .guid = "GUID-Eve"});
        server.leave(2);
        server.join(2, {.name = "Innocent"});
    });
    EXPECT_THAT(sent, IsEmpty());
}

TEST_F(Penalties, follow_a_player_through_a_map_change_but_not_through_a_crash) {
    const Commands sent = game.play([](GameServer& server) {
        server.say(0, "!kick eve");
        server.change_map("ut4_abbey");
    });
    EXPECT_THAT(sent, Contains("clientkick 1"));

    game.join(1, "Eve");
    game.play([](GameServer& server) {
        server.say(0, "!kick eve");
        server.crash_and_restart();
        server.join(1, {.name = "Innocent"});
    });
    EXPECT_TRUE(game.server.player(1));
}

TEST_F(Penalties, are_not_confirmed_when_the_server_stays_silent) {
    const log::Capture log;
    game.server.ignore("clientkick");
    EXPECT_THAT(game.say(0, "!kick eve"),
                ElementsAre("clientkick 1", "clientkick 1", HasSubstr("did not answer")));
    EXPECT_THAT(log.text(), HasSubstr("The game server did not answer a kick"));
    EXPECT_THAT(log.text(), Not(HasSubstr("Player kicked")));
}

TEST_F(Penalties, cannot_be_lifted_by_the_banned_admin_himself) {
    store_ban("GUID-Boss");
    EXPECT_THAT(game.say(0, "!unban boss"), ElementsAre("tell 0 ^7You cannot lift your own ban"));

    game.leave(0);
    game.play([](GameServer& server) {
        server.join(0, {.name = "Boss", .guid = "GUID-Boss"});
        server.say(0, "!ban eve");
    });
    EXPECT_THAT(game.server.slots(), ElementsAre(1));
    EXPECT_THAT(game.penalties("Eve"), IsEmpty());
}

TEST_F(Penalties, silence_a_banned_admin_in_his_second_slot_too) {
    game.join(2, "Rogue", level::senior_admin);
    game.join(3, "Rogue");
    game.say(0, "!ban 2");
    EXPECT_THAT(game.say(3, "!ban eve"), IsEmpty());
}

}  // namespace
}  // namespace qv
