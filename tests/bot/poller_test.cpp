#include "bot/poller.h"

#include <gmock/gmock.h>

#include <thread>

#include "bot/startup_sync.h"
#include "bot_parts.h"

namespace qv {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class Polling : public testing::Test, protected test::BotParts {
protected:
    // Someone who connected while the server was silent.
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

    std::vector<std::string> announced_;
    Poller poller_{
        bot, [this](const Event& event) {
            announced_.push_back(describe(event) + " " + std::to_string(event.client_id.value()));
        }};
};

TEST_F(Polling, gives_a_late_guid_its_whole_record_and_has_it_judged) {
    const auto id = store("GUID1", 8);
    server.join(3, {.name = "Rico", .guid = "GUID1", .gear = "GLAORWA"});
    connect_unknown("3");

    poller_.turn(1);
    EXPECT_EQ(clients.get_by_cid("3")->id, 0) << "players are asked at every third turn";
    poller_.turn(3);
    const auto player = clients.get_by_cid("3");
    EXPECT_EQ(player->id, id);
    EXPECT_EQ(player->group_bits, 8U);
    EXPECT_EQ(player->greeting, "hello");
    EXPECT_EQ(player->name, "Rico");
    EXPECT_EQ(player->gear, "GLAORWA");
    EXPECT_TRUE(player->get_var("welcome", "welcomed"));
    EXPECT_THAT(announced_, ElementsAre("EVT_CLIENT_AUTH 3"));

    poller_.turn(6);
    EXPECT_THAT(announced_, ElementsAre("EVT_CLIENT_AUTH 3")) << "only once";
}

TEST_F(Polling, leaves_changed_rights_alone) {
    const auto id = store("GUID1", 8);
    server.join(3, {.guid = "GUID1", .auth = "account"});
    clients.connect("3", *storage->get_client(id));
    storage->set_client_group_bits(id, 0);
    poller_.turn(3);
    EXPECT_EQ(storage->get_client(id)->group_bits, 0U);
    EXPECT_EQ(storage->get_client(id)->auth, "account");
}

// Otherwise one player gets the rights of another.
TEST_F(Polling, gives_an_answer_only_to_the_player_it_is_about) {
    store("GUID1", 8);
    server.join(3, {.guid = "GUID1", .auth = "admin"});
    clients.connect("3", Client("GUID2", "Someone else"));
    poller_.turn(3);
    EXPECT_EQ(clients.get_by_cid("3")->guid, "GUID2");
    EXPECT_EQ(clients.get_by_cid("3")->auth, "");

    connect_unknown("3");
    std::jthread newcomer([this] {
        server.wait_for("dumpuser 3");  // asked before
        server.wait_for("dumpuser 3");
        clients.connect("3", Client("", "Newcomer"));
    });
    poller_.turn(3);
    newcomer.join();
    EXPECT_EQ(clients.get_by_cid("3")->name, "Newcomer");
    EXPECT_EQ(clients.get_by_cid("3")->group_bits, 0U);
    EXPECT_THAT(announced_, IsEmpty());
}

TEST_F(Polling, reads_scores_and_server_variables) {
    server.join(3, {.score = -3, .ping = 999});
    server.join(4, {.score = 5});
    connect_unknown("3");
    server.set_cvar("sv_hostname", "Night Watch");
    poller_.turn(6);
    EXPECT_EQ(clients.get_by_cid("3")->score, -3);
    EXPECT_EQ(clients.get_by_cid("3")->ping, 999U);
    EXPECT_EQ(clients.count(), 1U) << "the poller adds nobody";
    EXPECT_EQ(game.get().hostname, "Night Watch");

    server.ignore();
    poller_.turn(6);
    EXPECT_EQ(game.get().hostname, "Night Watch") << "silence changes nothing";
}

TEST_F(Polling, starts_from_who_is_on_the_server) {
    const auto id = store("GUID1", 8);
    server.join(1, {.name = "Rico", .guid = "GUID1", .team = Team::Red, .score = 4});
    server.join(12, {.name = "New", .guid = "GUID2", .team = Team::Blue});
    clients.connect("5", Client("GUID5", "Gone"));
    synchronise(bot, standalone_wording);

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

}  // namespace
}  // namespace qv
