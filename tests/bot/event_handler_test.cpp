#include "bot/event_handler.h"

#include <gmock/gmock.h>
#include <sqlite3.h>

#include "bot_parts.h"
#include "model/alias.h"

namespace qv {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

class EventHandling : public testing::Test, protected test::BotParts {
protected:
    void handle(std::string_view key, EventData data = Empty{}, std::int64_t slot = 3) {
        handler_.handle(events.make(key, std::move(data), slot));
    }
    // Handles a raw log line.
    void handle_line(std::string line) {
        const ParsedAction action = parser.parse_line({line, std::nullopt, line});
        handler_.handle(std::get<Event>(action));
    }
    void run_sql(const std::string& statement) const {
        sqlite3* connection = nullptr;
        sqlite3_open((directory / "bot.db").c_str(), &connection);
        sqlite3_exec(connection, statement.c_str(), nullptr, nullptr, nullptr);
        sqlite3_close(connection);
    }

    std::vector<std::string> forwarded_;
    EventHandler handler_{bot, registry,
                          [this](const Event& event) { forwarded_.push_back(describe(event)); }};
};

TEST_F(EventHandling, identifies_a_new_player_and_stores_him_once) {
    server.join(3, {.name = "Rico", .guid = "GUID1", .ip = "10.0.0.5", .auth = "rico_acc"});
    handle("EVT_CLIENT_CONNECT");
    EXPECT_THAT(take_seen(), ElementsAre("EVT_CLIENT_AUTH", "EVT_CLIENT_CONNECT"));
    EXPECT_THAT(forwarded_, ElementsAre("EVT_CLIENT_CONNECT"));

    const auto stored = storage->get_client_by_guid("GUID1");
    ASSERT_TRUE(stored);
    EXPECT_EQ(stored->name, "Rico");
    EXPECT_EQ(stored->ip, "10.0.0.5");
    EXPECT_EQ(stored->auth, "rico_acc");
    EXPECT_FALSE(stored->last_visit) << "the player has not left yet";
    EXPECT_EQ(clients.get_by_cid("3")->id, stored->id);

    handle("EVT_CLIENT_DISCONNECT");
    EXPECT_EQ(clients.count(), 0U);
    EXPECT_FALSE(storage->get_client(stored->id)->last_visit) << "he never entered the game";
    for (const char* event : {"EVT_CLIENT_CONNECT", "EVT_CLIENT_JOIN", "EVT_CLIENT_DISCONNECT"}) {
        handle(event);
    }
    EXPECT_TRUE(storage->get_client(stored->id)->last_visit);

    server.rename(3, "Rico2");
    handle("EVT_CLIENT_CONNECT");
    EXPECT_EQ(clients.get_by_cid("3")->id, stored->id);
    EXPECT_TRUE(clients.get_by_cid("3")->last_visit);
    EXPECT_THAT(storage->get_aliases(stored->id), SizeIs(2));
}

// The log reports a disconnect for too long a userinfo, although the player stays.
TEST_F(EventHandling, identifies_a_player_who_shortens_his_userinfo) {
    server.join(3, {.guid = "GUID1", .has_userinfo = false});
    handle("EVT_CLIENT_CONNECT");
    handle("EVT_CLIENT_DISCONNECT");
    take_seen();
    server.change_guid(3, "GUID1");
    handle_line(R"(ClientUserinfo: 3 \ip\10.0.0.4:27960\cl_guid\GUID1)");
    EXPECT_THAT(take_seen(), Contains("EVT_CLIENT_AUTH")) << "for the ban check";
    handle_line(R"(ClientUserinfo: 3 \ip\10.0.0.4:27960\cl_guid\FORGED)");
    EXPECT_EQ(clients.get_by_cid("3").value().guid, "GUID1");
}

// The log reader can be late with the line that follows the ClientConnect.
TEST_F(EventHandling, takes_a_late_userinfo_line_for_a_reconnect_after_a_map_start) {
    const std::string userinfo = R"(ClientUserinfo: 3 \ip\10.0.0.4:27960\cl_guid\GUID1)";
    clients.slots()->userinfo_logged(3, "GUID1", {});
    handle("EVT_CLIENT_CONNECT");
    handle_line(userinfo);
    handle_line(R"(InitGame: \mapname\ut4_abbey)");
    handle("EVT_CLIENT_CONNECT");
    EXPECT_TRUE(clients.get_by_cid("3").value().awaits_reconnect);
    handle_line(userinfo);
    EXPECT_FALSE(clients.get_by_cid("3").value().awaits_reconnect);
}

TEST_F(EventHandling, keeps_rights_that_were_stored_while_he_is_connected) {
    server.join(3, {.guid = "GUID1"});
    handle("EVT_CLIENT_CONNECT");
    const auto id = clients.get_by_cid("3")->id;
    storage->set_client_group_bits(id, 8);
    storage->set_client_greeting(id, "hello there");

    handle("EVT_CLIENT_AUTH", Text{"account"});
    handle("EVT_CLIENT_DISCONNECT");
    const auto stored = storage->get_client(id);
    EXPECT_EQ(stored->group_bits, 8U);
    EXPECT_EQ(stored->greeting, "hello there");
    EXPECT_EQ(stored->auth, "account");
}

TEST_F(EventHandling, withholds_auth_for_an_unidentified_player) {
    server.ignore("dumpuser 3", 2);
    server.join(3, {.guid = "GUID1"});
    handle("EVT_CLIENT_CONNECT");
    EXPECT_THAT(take_seen(), ElementsAre("EVT_CLIENT_CONNECT"));
    EXPECT_EQ(clients.get_by_cid("3")->id, 0);
}

TEST_F(EventHandling, stores_no_second_row_when_the_first_cannot_be_read) {
    server.join(3, {.guid = "GUID1"});
    handle("EVT_CLIENT_CONNECT");
    const auto id = clients.get_by_cid("3")->id;
    storage->set_client_group_bits(id, 8);
    handle("EVT_CLIENT_CONNECT");

    run_sql("ALTER TABLE clients RENAME TO away");
    server.join(3, {.name = "New name", .guid = "GUID1", .ip = "10.0.0.9"});
    handle("EVT_CLIENT_CONNECT");
    const Client player = clients.get_by_cid("3").value();
    EXPECT_EQ(player.id, id);
    EXPECT_EQ(player.group_bits, 8U);
    EXPECT_EQ(player.name, "Player") << "the new name must still be stored";
    EXPECT_EQ(parser.confirm_player(player), Presence::present) << "at the new address";
    handle("EVT_CLIENT_DISCONNECT");
    take_seen();
    handle("EVT_CLIENT_CONNECT");
    run_sql("ALTER TABLE away RENAME TO clients");
    EXPECT_THAT(take_seen(), ElementsAre("EVT_CLIENT_AUTH", "EVT_CLIENT_CONNECT"));
    EXPECT_EQ(clients.get_by_cid("3")->id, 0);
    EXPECT_EQ(storage->get_client_by_guid("GUID1")->id, id);
}

TEST_F(EventHandling, keeps_plugin_variables_across_a_map_change) {
    server.join(3, {.guid = "GUID1"});
    handle("EVT_CLIENT_CONNECT");
    clients.update("3", [](Client& player) { player.set_var("welcome", "welcomed", true); });
    handle("EVT_CLIENT_CONNECT");
    EXPECT_TRUE(clients.get_by_cid("3")->get_var("welcome", "welcomed"));

    server.leave(3);
    server.join(3, {.guid = "GUID2"});
    handle("EVT_CLIENT_CONNECT");
    EXPECT_FALSE(clients.get_by_cid("3")->get_var("welcome", "welcomed"));
}

TEST_F(EventHandling, asks_for_a_reconnecting_player_only_if_the_log_does_not_show_his_guid) {
    std::optional<Event> next;
    EventHandler handler(bot, registry, [](const Event&) {}, [&] { return next; });
    const Event connect = events.make("EVT_CLIENT_CONNECT", Empty{}, 3);
    server.join(3, {.name = "Rico", .guid = "GUID1", .ip = "10.0.0.5"});
    handler.handle(connect);
    const auto id = clients.get_by_cid("3")->id;
    storage->set_client_group_bits(id, 8);
    take_seen();

    struct Case {
        std::string line;
        std::size_t questions;
    };
    for (const auto& [line, questions] : std::vector<Case>{
             {R"(ClientUserinfo: 3 \ip\10.0.0.5:27960\name\Rico\cl_guid\GUID1)", 0},
             {R"(ClientUserinfo: 4 \ip\10.0.0.5:27960\name\Rico\cl_guid\GUID1)", 1},
             {R"(ClientUserinfo: 3 \ip\10.0.0.6:27960\name\Rico\cl_guid\GUID1)", 0},
             {R"(ClientUserinfo: 3 \ip\10.0.0.5:27960\name\Rico)", 1},
             {R"(ClientBegin: 3)", 1},
         }) {
        const ParsedAction action = parser.parse_line({line, std::nullopt, line});
        next = std::holds_alternative<Event>(action) ? std::optional(std::get<Event>(action))
                                                     : std::nullopt;
        clients.update("3", [](Client& player) { player.ip = "10.0.0.5"; });
        const std::size_t asked = server.commands("dumpuser").size();
        handler.handle(connect);
        EXPECT_EQ(server.commands("dumpuser").size() - asked, questions) << line;
        EXPECT_THAT(take_seen(), ElementsAre("EVT_CLIENT_AUTH", "EVT_CLIENT_CONNECT")) << line;
        EXPECT_EQ(clients.get_by_cid("3")->id, id);
        EXPECT_EQ(clients.get_by_cid("3")->group_bits, 8U) << "as the store has them now";
    }
}

TEST_F(EventHandling, emits_team_and_name_changes) {
    server.join(3, {.name = "Rico", .team = Team::Red});
    handle("EVT_CLIENT_CONNECT");
    take_seen();
    forwarded_.clear();

    const std::string info = R"([["n","Rico"],["t","1"],["n","Rocky"],["n",""],["x","y"]])";
    handle("EVT_CLIENT_INFO_CHANGE", Text{info});
    EXPECT_THAT(take_seen(),
                ElementsAre("EVT_CLIENT_INFO_CHANGE " + info, "EVT_CLIENT_TEAM_CHANGE Red",
                            "EVT_CLIENT_NAME_CHANGE Rocky"));
    EXPECT_THAT(forwarded_,
                ElementsAre("EVT_CLIENT_TEAM_CHANGE Red", "EVT_CLIENT_NAME_CHANGE Rocky",
                            "EVT_CLIENT_INFO_CHANGE " + info));
    EXPECT_EQ(clients.get_by_cid("3")->team, Team::Red);
    EXPECT_EQ(clients.get_by_cid("3")->name, "Rocky");

    handle("EVT_CLIENT_INFO_CHANGE", Text{R"([["n","Rocky"],["t","1"]])"});
    EXPECT_THAT(take_seen(), SizeIs(1)) << "nothing new";
    handle("EVT_CLIENT_INFO_CHANGE", Text{R"({"n":"Rico"})"});
    EXPECT_THAT(take_seen(), SizeIs(1)) << "not a list of pairs";
}

TEST_F(EventHandling, derives_team_and_flag_events) {
    for (const auto& [slot, team] : {std::pair{1, Team::Red}, {2, Team::Red}, {3, Team::Blue}}) {
        Client player("GUID" + std::to_string(slot), "P");
        player.team = team;
        clients.connect(std::to_string(slot), player);
    }
    struct Case {
        std::string line;
        std::vector<std::string> seen;
    };
    for (const auto& [line, seen] : std::vector<Case>{
             {"Kill: 1 2 19: A killed B by UT_MOD_M4", {"EVT_CLIENT_KILL_TEAM"}},
             {"Kill: 1 3 19: A killed C by UT_MOD_M4", {"EVT_CLIENT_KILL"}},
             {"Kill: 1 1 7: A killed A by MOD_SUICIDE", {"EVT_CLIENT_KILL"}},
             {"Kill: 1 9 19: A killed Z by UT_MOD_M4", {"EVT_CLIENT_KILL"}},
             {"Hit: 2 1 0 30: A hit B in the Head", {"EVT_CLIENT_DAMAGE_TEAM"}},
             {"Hit: 3 1 0 30: A hit C in the Head", {"EVT_CLIENT_DAMAGE"}},
             {"Flag: 1 0: team_CTF_blueflag",
              {"EVT_CLIENT_ACTION flag:0", "EVT_CLIENT_FLAG_DROPPED flag:0"}},
             {"Flag: 1 1: team_CTF_blueflag",
              {"EVT_CLIENT_ACTION flag:1", "EVT_CLIENT_FLAG_RETURNED flag:1"}},
             {"Flag: 1 2: team_CTF_blueflag",
              {"EVT_CLIENT_ACTION flag:2", "EVT_CLIENT_FLAG_CAPTURED flag:2"}},
             {"Item: 1 team_CTF_redflag",
              {"EVT_CLIENT_ITEM_PICKUP team_CTF_redflag",
               "EVT_CLIENT_FLAG_PICKUP team_CTF_redflag"}},
             {"Item: 1 ut_weapon_m4", {"EVT_CLIENT_ITEM_PICKUP ut_weapon_m4"}},
             {"ClientSpawn: 1", {"EVT_CLIENT_SPAWN"}},
             {"Callvote: 1 - \"map ut4_casa\"", {"EVT_CLIENT_CALLVOTE map ut4_casa"}},
         }) {
        handle_line(line);
        EXPECT_EQ(take_seen(), seen) << line;
    }
}

TEST_F(EventHandling, gives_a_kill_by_the_world_no_attacker) {
    std::vector<Event> kills;
    EventHandler handler(bot, registry, [&](const Event& event) { kills.push_back(event); });
    const std::string line = "Kill: 1022 3 20: <world> killed Rico by MOD_FALLING";
    handler.handle(std::get<Event>(parser.parse_line({line, std::nullopt, line})));
    ASSERT_EQ(kills.size(), 1U);
    EXPECT_FALSE(kills[0].client_id);
    EXPECT_EQ(kills[0].target_id, 3);
}

TEST_F(EventHandling, does_not_count_an_alias_again_at_a_map_change) {
    server.join(3, {.name = "Rico"});
    handle("EVT_CLIENT_CONNECT");
    handle_line(R"(InitGame: \mapname\ut4_casa)");
    handle("EVT_CLIENT_CONNECT");
    EXPECT_EQ(storage->get_aliases(clients.get_by_cid("3")->id).at(0).num_used, 1U);
}

TEST_F(EventHandling, starts_a_map) {
    game.change([](Game& now) { now.round_number = 7; });
    clients.connect("3", Client("GUID1", "Rico"));
    handle_line(R"(InitGame: \g_gametype\7\mapname\ut4_casa)");
    EXPECT_TRUE(clients.get_by_cid("3")->awaits_reconnect);
    server.join(3, {.guid = "GUID1"});
    handle("EVT_CLIENT_CONNECT");
    EXPECT_FALSE(clients.get_by_cid("3")->awaits_reconnect);
    EXPECT_EQ(game.get().map_name, "ut4_casa");
    EXPECT_EQ(game.get().round_number, 1U);
}

}  // namespace
}  // namespace qv
