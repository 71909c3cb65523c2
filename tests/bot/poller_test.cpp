#include "bot/poller.h"

#include <gmock/gmock.h>

#include <thread>

#include "base/log.h"
#include "bot/startup_sync.h"
#include "bot_parts.h"
#include "model/alias.h"
#include "support/eventually.h"
#include "support/hosts_file.h"

namespace qv {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class Polling : public testing::Test, protected test::BotParts {
protected:
    Polling() { set_follows_log(true); }

    void set_follows_log(bool follows_log) {
        game.change([&](Game& state) { state.follows_log = follows_log; });
    }
    // A player who connected while the server was silent.
    void connect_unknown(const std::string& cid) {
        Client player;
        player.set_var("welcome", "welcomed", true);
        clients.connect(cid, player);
    }
    std::int64_t store(const std::string& guid, std::uint64_t group_bits) {
        Client player(guid, "Stored");
        player.group_bits = group_bits;
        player.greeting = "hello";
        return storage->save_client(player);
    }

    std::vector<std::string> published_;
    Poller poller_{
        bot, [this](const Event& event) {
            published_.push_back(describe(event) + " " + std::to_string(event.client_id.value()));
        }};
};

TEST_F(Polling, loads_the_record_of_a_late_guid_and_emits_auth) {
    const auto id = store("GUID1", 8);
    server.join(3, {.name = "Rico", .guid = "GUID1", .gear = "GLAORWA"});
    connect_unknown("3");

    poller_.tick(1);
    EXPECT_EQ(clients.get_by_cid("3")->id, 0) << "players are asked at every third tick";
    poller_.tick(3);
    const auto player = clients.get_by_cid("3");
    EXPECT_EQ(player->id, id);
    EXPECT_EQ(player->group_bits, 8U);
    EXPECT_EQ(player->greeting, "hello");
    EXPECT_EQ(player->name, "Rico");
    EXPECT_EQ(player->gear, "GLAORWA");
    EXPECT_TRUE(player->get_var("welcome", "welcomed"));
    EXPECT_THAT(published_, ElementsAre("EVT_CLIENT_AUTH 3"));

    poller_.tick(6);
    EXPECT_THAT(published_, ElementsAre("EVT_CLIENT_AUTH 3")) << "only once";
}

TEST_F(Polling, preserves_changed_rights) {
    const auto id = store("GUID1", 8);
    server.join(3, {.guid = "GUID1", .auth = "account"});
    clients.connect("3", *storage->get_client(id));
    storage->set_client_group_bits(id, 0);
    poller_.tick(3);
    EXPECT_EQ(storage->get_client(id)->group_bits, 0U);
    EXPECT_EQ(clients.get_by_cid("3")->group_bits, 0U) << "another bot can share the database";
    EXPECT_EQ(storage->get_client(id)->auth, "account");
}

// Otherwise a player could get another's rights.
TEST_F(Polling, applies_a_reply_only_to_the_player_it_describes) {
    store("GUID1", 8);
    server.join(3, {.guid = "GUID1", .auth = "admin"});
    clients.connect("3", *storage->get_client(store("GUID2", 0)));
    poller_.tick(3);
    EXPECT_EQ(clients.get_by_cid("3")->guid, "GUID2");
    EXPECT_EQ(clients.get_by_cid("3")->auth, "");

    connect_unknown("3");
    server.ignore("status", 2);      // without a row, only the refresh asks for the slot
    server.ignore("dumpuser 3", 1);  // the slot changes hands before the retry
    std::jthread newcomer([this] {
        server.wait_for("dumpuser 3");  // from the tick above
        server.wait_for("dumpuser 3");
        clients.connect("3", Client("", "Newcomer"));
    });
    poller_.tick(3);
    newcomer.join();
    EXPECT_EQ(clients.get_by_cid("3")->name, "Newcomer");
    EXPECT_EQ(clients.get_by_cid("3")->group_bits, 0U);
    EXPECT_THAT(published_, IsEmpty());
}

TEST_F(Polling, reads_scores_and_server_variables) {
    server.join(3, {.score = -3, .ping = 999});
    server.join(4, {.score = 5});
    connect_unknown("3");
    poller_.tick(1);
    EXPECT_EQ(game.get().map_name, server.map()) << "asked for at once while it is unknown";
    EXPECT_EQ(clients.count(), 1U) << "the poller adds nobody";
    server.set_cvar("sv_hostname", "Night Watch");
    poller_.tick(2);
    EXPECT_NE(game.get().hostname, "Night Watch") << "asked for at every sixth tick";
    poller_.tick(6);
    EXPECT_EQ(clients.get_by_cid("3")->score, -3);
    EXPECT_EQ(clients.get_by_cid("3")->ping, 999U);
    EXPECT_EQ(game.get().hostname, "Night Watch");

    server.ignore();
    poller_.tick(6);
    EXPECT_EQ(game.get().hostname, "Night Watch") << "silence changes nothing";
}

TEST_F(Polling, startup_loads_the_connected_players) {
    const auto id = store("GUID1", 8);
    server.join(1, {.name = "Rico", .guid = "GUID1", .team = Team::Red, .score = 4});
    server.join(12, {.name = "New", .guid = "GUID2", .team = Team::Blue});
    clients.connect("5", Client("GUID5", "Gone"));
    synchronize(bot, standalone_wording);

    EXPECT_EQ(clients.count(), 2U);
    EXPECT_EQ(clients.get_by_cid("1")->id, id);
    EXPECT_EQ(clients.get_by_cid("1")->group_bits, 8U);
    EXPECT_EQ(clients.get_by_cid("1")->team, Team::Red);
    EXPECT_EQ(clients.get_by_cid("1")->score, 4);
    EXPECT_EQ(clients.get_by_cid("12")->team, Team::Blue);
    EXPECT_EQ(clients.get_by_cid("12")->id, storage->get_client_by_guid("GUID2")->id);
    EXPECT_EQ(game.get().map_name, server.map());
    EXPECT_THAT(take_seen(), IsEmpty()) << "they are added silently";
}

TEST_F(Polling, completes_the_player_list_after_a_startup_with_lost_replies) {
    server.join(1, {.name = "Rico", .guid = "GUID1"});
    server.ignore("status", 2);
    synchronize(bot, standalone_wording);
    EXPECT_EQ(clients.count(), 0U);
    poller_.tick(1);
    EXPECT_EQ(clients.get_by_cid("1").value().guid, "GUID1");
    server.leave(1);
    poller_.tick(2);
    EXPECT_EQ(clients.count(), 0U);

    // A reply lacks a player when one of its datagrams is lost.
    server.join(1, {.name = "Unknown", .has_guid = false});
    clients.slots()->advance();  // the log has lines
    synchronize(bot, standalone_wording);
    const std::uint64_t serial = clients.get_by_cid("1").value().serial;
    poller_.tick(4);
    server.join(2, {.name = "Ana", .guid = "GUID2"});
    poller_.tick(5);
    EXPECT_EQ(clients.get_by_cid("2").value().guid, "GUID2");
    EXPECT_EQ(clients.get_by_cid("1").value().serial, serial) << "keeps what plugins know of him";
    const test::GamePlayer ana = server.player(2).value();
    server.leave(2);
    poller_.tick(7);
    server.join(2, ana);
    poller_.tick(8);
    EXPECT_TRUE(clients.get_by_cid("2"));

    // It also joins the beginning of one player's row with the end of another's.
    Client joined("", "Ana^7 0 10.0.0.2:27960");
    joined.ip = "10.0.0.99";
    joined.log_position = 1;
    clients.connect("2", joined);
    poller_.tick(10);
    EXPECT_EQ(clients.get_by_cid("2").value().guid, "GUID2");
}

TEST_F(Polling, keeps_whoever_takes_a_slot_while_a_reply_is_awaited) {
    struct Case {
        const char* query;
        std::vector<StatusPlayer> listed;
    };
    server.join(3, {.name = "Ben", .guid = "BEN"});
    const StatusPlayer ben{.slot = "3", .name = "Ben", .address = "10.0.0.4:27960"};
    for (const auto& [query, listed] : {Case{"status", {}}, Case{"dumpuser 3", {ben}}}) {
        clients.connect("3", Client("ANN", "Ann"));
        server.ignore(query, 1);
        std::jthread newcomer([&, query = query] {
            server.wait_for(query);
            clients.connect("3", Client("EVE", "Eve"));
        });
        update_players(bot, listed, listed);
        newcomer.join();
        EXPECT_EQ(clients.get_by_cid("3").value_or(Client()).guid, "EVE") << query;
    }
}

TEST_F(Polling, keeps_a_team_that_the_log_reports_while_the_list_is_awaited) {
    server.join(3, {.name = "Ben", .guid = "BEN", .team = Team::Spectator});
    clients.connect("3", Client("BEN", "Ben"));
    const StatusPlayer ben{.slot = "3", .name = "Ben", .address = "10.0.0.4:27960"};
    update_players(bot, {ben}, {});
    EXPECT_EQ(clients.get_by_cid("3").value().team, Team::Spectator);
    server.ignore("players", 1);
    std::jthread log([this] {
        server.wait_for("players");  // from the update above
        server.wait_for("players");
        clients.update("3", [](Client& player) { player.team = Team::Red; });
    });
    update_players(bot, {ben}, {});
    EXPECT_EQ(clients.get_by_cid("3").value().team, Team::Red);
}

TEST_F(Polling, warns_when_the_log_does_not_show_the_players) {
    const log::Capture log;
    const auto warns = [&] { return log.text().find("game_log") != std::string::npos; };
    clients.slots()->advance();  // the log has lines
    server.join(1, {.name = "Ann", .guid = "ANN"});
    server.join(2, {.name = "Cheetah", .ip = "bot"});
    synchronize(bot, standalone_wording);
    for (int polls = 0; polls < 4; ++polls) poller_.tick(1);
    server.join(3, {.name = "Ben", .guid = "BEN"});
    poller_.tick(1);
    EXPECT_FALSE(warns()) << "the log may be behind";
    poller_.tick(1);
    EXPECT_TRUE(warns());
    poller_.tick(1);
    EXPECT_EQ(clients.get_by_cid("3").value_or(Client()).guid, "BEN");
}

TEST_F(Polling, kicks_a_banned_player_but_not_his_successor_from_the_same_address) {
    Penalty ban;
    ban.penalty_type = PenaltyType::Ban;
    ban.client_id = store("GUID1", 0);
    server.join(3, {.guid = "GUID1", .ip = "10.0.0.5"});
    synchronize(bot, standalone_wording);
    for (int tick : {1, 2}) poller_.tick(tick);  // completes the list of players
    storage->save_penalty(ban);
    const auto poll = [&] {
        poller_.tick(1);
        rcon.flush(Priority::poll, std::chrono::seconds(30));
    };

    server.change_guid(3, "FORGED");
    poll();
    EXPECT_THAT(server.kicked_guids(), IsEmpty()) << "left to whoever has just stored the ban";
    poll();
    EXPECT_THAT(server.kicked_guids(), ElementsAre("FORGED"));
    server.join(3, {.name = "Sister", .guid = "GUID2", .ip = "10.0.0.5"});
    poll();
    EXPECT_THAT(server.kicked_guids(), ElementsAre("FORGED"));
    server.join(3, {.guid = "GUID1", .ip = "10.0.0.5"});
    poll();
    EXPECT_THAT(server.kicked_guids(), ElementsAre("FORGED", "GUID1"));
}

TEST_F(Polling, kicks_a_player_without_userinfo_at_the_second_poll) {
    const auto poll = [&](Poller& poller) {
        poller.tick(1);
        rcon.flush(Priority::poll, std::chrono::seconds(30));
        return server.kicked_guids();
    };
    const auto join = [&](int slot, const char* guid, const char* ip, bool has_userinfo) {
        server.join(slot, {.guid = guid, .ip = ip, .has_userinfo = has_userinfo});
    };
    server.join(1, {.guid = "LOADING", .loading = true});
    join(2, "ENGINE-BOT", "bot", false);
    // A slot that was just left looks the same for two seconds.
    join(3, "LEFT", "10.0.0.3", false);
    join(4, "LEFT", "10.0.0.4", false);
    join(5, "LEFT", "10.0.0.5", false);
    join(6, "UNSEEN", "10.0.0.6", false);
    // Logged before the bot's start.
    join(7, "TOO LONG", "10.0.0.7", true);
    clients.slots()->userinfo_logged(7, "", "10.0.0.7", true);
    EXPECT_THAT(poll(poller_), IsEmpty());
    server.leave(3);
    join(4, "SUCCESSOR", "10.0.0.4", true);
    join(5, "LEFT TOO", "10.0.0.55", false);
    EXPECT_THAT(poll(poller_), ElementsAre("UNSEEN", "TOO LONG"));

    // Another player connects just before the kick is sent.
    BotContext late = bot;
    late.publish = [this](const Event& event) {
        clients.slots()->advance();
        clients.slots()->connected(event.client_id.value());
        return true;
    };
    Poller poller(late, [](const Event&) {});
    poll(poller);
    EXPECT_THAT(poll(poller), ElementsAre("UNSEEN", "TOO LONG"));
}

TEST_F(Polling, waits_for_a_log_that_is_behind) {
    SlotTracker& slots = *clients.slots();
    slots.userinfo_logged(1, "GUID1", {});
    server.join(3, {.forged_keys = "\\x\\" + std::string(600, 'x')});
    poller_.tick(1);
    EXPECT_EQ(server.crashes(), 0);
    server.leave(3);

    // A player whose userinfo was too long has left the slot to another.
    slots.connected(3);
    slots.disconnected(3);
    slots.disconnected(3);
    server.join(3, {.name = "Rico"});
    for (int tick : {1, 2}) poller_.tick(tick);
    rcon.flush(Priority::penalty, std::chrono::seconds(30));
    EXPECT_THAT(server.kicked_guids(), IsEmpty());
}

TEST_F(Polling, updates_the_player_list_while_no_log_is_followed) {
    set_follows_log(false);
    Penalty ban;
    ban.penalty_type = PenaltyType::Ban;
    ban.client_id = store("BANNED", 0);
    storage->save_penalty(ban);
    const auto join_engine_bot = [&](int slot) {
        server.join(slot, {.name = "Cheetah", .ip = "bot"});
        server.change_guid(slot, "");
    };
    const auto guids = [&] {
        std::vector<std::string> found;
        for (const Client& player : clients.get_all()) {
            found.push_back(*player.cid + " " + player.guid);
        }
        return found;
    };

    server.join(1, {.name = "Rico", .guid = "GUID1"});
    server.join(2, {.name = "Ana", .guid = "GUID2", .team = Team::Red});
    join_engine_bot(3);
    server.join(5, {.name = "Hidden", .has_userinfo = false});
    poller_.tick(1);
    EXPECT_THAT(guids(), ElementsAre("1 GUID1", "2 GUID2"));
    server.change_guid(5, "GUID5");
    poller_.tick(1);
    EXPECT_THAT(guids(), ElementsAre("1 GUID1", "2 GUID2", "5 GUID5"));
    server.leave(5);
    poller_.tick(1);
    EXPECT_EQ(clients.get_by_cid("2").value().team, Team::Red);
    const std::size_t queries = server.commands("dumpuser").size();
    server.change_team(2, Team::Blue);
    poller_.tick(2);
    EXPECT_EQ(server.commands("dumpuser").size(), queries) << "nobody has joined or left";
    EXPECT_EQ(clients.get_by_cid("2").value().team, Team::Blue);

    // The rest of her row is one of slot 9.
    server.rename(2, "a\n9 0 0 b");
    poller_.tick(1);
    EXPECT_THAT(guids(), ElementsAre("1 GUID1", "2 GUID2"));
    server.rename(2, "Ana");

    // A client keeps its address when it reconnects.
    const test::GamePlayer ana = server.player(2).value();
    server.leave(2);
    server.join(6, ana);
    server.join(7, {.name = "No GUID", .has_guid = false});
    poller_.tick(1);
    EXPECT_THAT(guids(), ElementsAre("1 GUID1", "6 GUID2", "7 "));
    server.join(6, {.name = "Her brother", .ip = ana.ip, .has_guid = false});
    poller_.tick(1);
    EXPECT_THAT(guids(), ElementsAre("1 GUID1", "6 ", "7 "));
    server.leave(6);
    server.leave(7);

    server.join(1, {.name = "Newcomer", .guid = "GUID4"});
    join_engine_bot(2);
    server.leave(3);
    server.join(4, {.name = "Back again", .guid = "BANNED"});
    poller_.tick(4);
    rcon.flush(Priority::poll, std::chrono::seconds(30));
    EXPECT_THAT(server.kicked_guids(), ElementsAre("BANNED"));
    server.leave(1);
    poller_.tick(5);
    EXPECT_THAT(guids(), IsEmpty());
}

TEST_F(Polling, spares_who_takes_a_banned_players_slot_while_no_log_is_followed) {
    set_follows_log(false);
    Penalty ban;
    ban.penalty_type = PenaltyType::Ban;
    ban.client_id = store("BANNED", 0);
    storage->save_penalty(ban);
    server.join(3, {.guid = "BANNED", .ip = "10.0.0.5"});
    server.ignore("players", 1);
    std::jthread successor([this] {
        server.wait_for("players");  // after the poll has listed the banned player
        server.leave(3);
        server.join(3, {.guid = "SUCCESSOR", .ip = "10.0.0.6"});
    });
    poller_.tick(1);
    successor.join();
    rcon.flush(Priority::poll, std::chrono::seconds(30));
    EXPECT_THAT(server.kicked_guids(), IsEmpty());
}

TEST_F(Polling, stores_a_player_under_his_first_guid_after_a_store_error) {
    const auto id = store("GUID1", 0);
    server.join(3, {.guid = "THROW-AWAY"});
    clients.connect("3", Client("GUID1", "Rico"));
    poller_.tick(3);
    EXPECT_EQ(clients.get_by_cid("3")->id, id);
    EXPECT_THAT(published_, ElementsAre("EVT_CLIENT_AUTH 3"));
}

TEST_F(Polling, removes_only_absent_players_who_did_not_reconnect_after_a_map_start) {
    server.join(1, {.loading = true});
    for (const char* cid : {"1", "2", "3"}) connect_unknown(cid);
    for (const char* cid : {"1", "2"}) {
        clients.update(cid, [](Client& player) { player.awaits_reconnect = true; });
    }
    server.send_empty_replies();
    poller_.tick(1);
    EXPECT_EQ(clients.count(), 3U) << "a reply without the header proves nothing";
    server.send_empty_replies(false);
    poller_.tick(1);
    EXPECT_EQ(clients.count(), 2U);
    EXPECT_FALSE(clients.get_by_cid("2"));
}

TEST_F(Polling, startup_keeps_loading_and_unanswered_players_and_counts_aliases_once) {
    server.join(1, {.name = "Loading", .guid = "GUID1", .loading = true});
    server.join(2, {.name = "Silent", .ip = "10.0.0.9"});
    server.ignore("dumpuser 2", 2);
    synchronize(bot, standalone_wording);
    EXPECT_EQ(clients.get_by_cid("2").value().name, "Silent");
    EXPECT_EQ(clients.get_by_cid("2").value().ip, "10.0.0.9");

    synchronize(bot, standalone_wording);
    EXPECT_EQ(storage->get_aliases(clients.get_by_cid("1").value().id).at(0).num_used, 1U);
}

TEST_F(Polling, finds_a_server_whose_name_has_a_new_address) {
    const test::HostsFile hosts("127.0.0.2 game");
    if (!hosts.is_in_use()) GTEST_SKIP() << "needs root";
    const RconClient named(resolve_host_port("game", server.port()), server.password());
    const BotContext context{.rcon = named,
                             .storage = *storage,
                             .game = game,
                             .event_registry = events,
                             .parser = parser,
                             .clients = clients,
                             .publish = {}};
    Poller poller(context, {});
    poller.tick(1);
    EXPECT_EQ(game.get().map_name, std::nullopt);

    hosts.write("127.0.0.1 game");
    EXPECT_TRUE(test::eventually([&] { return poller.tick(1), game.get().map_name; }));

    poller.tick(1);
    hosts.write("127.0.0.2 game");  // the server's successor
    server.ignore("status", 6);     // three polls and their repetitions
    for (int i = 0; i < 4; ++i) poller.tick(1);
    const std::size_t count = server.commands("status").size();
    poller.tick(1);
    EXPECT_GT(server.commands("status").size(), count) << "a map load is no move";
}

}  // namespace
}  // namespace qv
