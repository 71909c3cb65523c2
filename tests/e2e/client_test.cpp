#include <fmt/format.h>
#include <gmock/gmock.h>

#include <algorithm>

#include "config/config.h"
#include "model/chat.h"
#include "model/fleet.h"
#include "model/level.h"
#include "storage/create_storage.h"
#include "support/eventually.h"
#include "support/fleet.h"

// Client bots with a real master, in front of simulated game servers.
namespace qv {
namespace {

using namespace std::chrono_literals;
using test::BotProcess;
using test::eventually;
using testing::HasSubstr;
using testing::Not;

class ClientBot : public testing::Test {
protected:
    // The master's internal API, called with the bot's certificate.
    test::ApiClient internal_api(const BotProcess& bot) const {
        const ClientSection own = *QuorvaneConfig::from_file(bot.config_path()).client;
        return master_.internal_api({own.tls_cert, own.tls_key});
    }

    static bool has_queued(Storage& bot_store, std::string_view text) {
        return std::ranges::any_of(bot_store.dequeue_sync(-1), [&](const SyncQueueEntry& row) {
            return row.payload.find(text) != std::string::npos;
        });
    }

    // Stores a configuration on the master, which also announces it on the bot's websocket.
    void save_config(const BotProcess& bot, const test::GameServer& game, int version,
                     const Json& plugins = {}) {
        const Json payload = {{"address", "127.0.0.1"},
                              {"port", game.port()},
                              {"rcon_password", game.password()},
                              {"game_log", game.log_path()},
                              {"plugins", plugins}};
        const auto response = internal_api(bot).put(fmt::format("/config/{}", bot.id()),
                                                    {{"server_id", bot.id()},
                                                     {"config_json", payload.dump()},
                                                     {"config_version", version}});
        ASSERT_EQ(response.status, 200) << response.body;
    }

    // The bot's private reply to a command of the player in slot 1.
    static std::string reply_to(test::GameServer& game, std::string_view command,
                                std::string_view beginning) {
        game.say(1, command);
        return game.wait_for_any(fmt::format("tell 1 {}", beginning), 30s);
    }

    static bool has_level(test::GameServer& game, int level) {
        return reply_to(game, "!leveltest", "^3Rico ^7is")
                   .find(fmt::format("level ^2{}^7", level)) != std::string::npos;
    }

    test::MasterProcess master_;
    const std::unique_ptr<Storage> fleet_store_ = create_storage(master_.database());
    test::GameServer game_;
};

TEST_F(ClientBot, runs_with_the_configuration_from_its_master) {
    BotProcess bot(master_, "alpha", nullptr);
    bot.expect_output("Game server not configured");
    save_config(bot, game_, 2);  // pairing has made version 1
    EXPECT_EQ(bot.program().wait(), 0);

    bot.start();
    bot.expect_output("Log tailer active");
    game_.join(1, {.name = "Rico"});
    EXPECT_TRUE(eventually([&] { return fleet_store_->get_server(bot.id())->player_count == 1; }));

    bot.expect_output("Command channel to master is open");
    save_config(bot, game_, 2);
    bot.expect_output("Received config update from master");

    bot.stop();
    save_config(bot, game_, 3, Json::parse(R"([{"name": "spree", "enabled": false}])"));
    bot.start();
    EXPECT_EQ(bot.program().wait(), 0);
    EXPECT_EQ(QuorvaneConfig::from_file(bot.config_path()).plugins.at(0).name, "spree");

    game_.join(2, {.name = "Ana"});
    bot.start();
    EXPECT_TRUE(eventually([&] { return fleet_store_->get_server(bot.id())->player_count == 2; }));
    EXPECT_THAT(bot.program().output(), Not(HasSubstr("pulling")));
}

TEST_F(ClientBot, a_new_configuration_ends_the_wait_for_an_unresolvable_address) {
    BotProcess bot(
        master_, "alpha", nullptr,
        {{"server",
          {{"public_ip", "no such host"}, {"port", 27960}, {"rcon_password", "secret"}}}});
    bot.expect_output("Failed to resolve RCON address");
    save_config(bot, game_, 2);
    EXPECT_EQ(bot.program().wait(), 0);
    EXPECT_EQ(QuorvaneConfig::from_file(bot.config_path()).server.public_ip, "127.0.0.1");
}

TEST_F(ClientBot, moderates_through_an_outage_and_delivers_the_chat_afterwards) {
    constexpr int lines = 5000;
    const Json plugins = Json::parse(R"([{"name": "spamcontrol", "enabled": false}])");
    BotProcess bot(master_, "alpha", &game_, {{"plugins", plugins}});
    const auto bot_store = create_storage(bot.database());
    Client admin("ADMIN", "Rico");
    admin.group_bits = bits_of_level(level::senior_admin);
    bot_store->save_client(admin);
    game_.join(1, {.name = "Rico", .guid = "ADMIN"});
    game_.join(2, {.name = "Ana", .guid = "ANA"});
    game_.join(3, {.name = "Troll"});
    ASSERT_TRUE(eventually([&] { return fleet_store_->get_server(bot.id())->player_count == 3; }));

    master_.kill();
    for (int line = 0; line < lines; ++line) game_.say(1 + line % 2, fmt::format("line {}", line));
    game_.say(1, "!kick Troll spam");
    ASSERT_TRUE(game_.wait_for("clientkick 3", 120s)) << bot.program().output();
    ASSERT_TRUE(eventually([&] { return has_queued(*bot_store, "!kick"); }, 120s));
    bot.kill();

    bot.launch();
    bot.expect_output("Failed to register with master");
    master_.start();
    bot.expect_output("Drained queued sync items");

    auto history = fleet_store_->get_chat_messages_by_server(bot.id(), 2 * lines, std::nullopt);
    std::ranges::sort(history, {}, &ChatMessage::id);
    ASSERT_EQ(history.size(), lines + 1U);
    const Storage::Id speakers[] = {fleet_store_->get_client_by_guid("ADMIN")->id,
                                    fleet_store_->get_client_by_guid("ANA")->id};
    for (int line = 0; line < lines; ++line) {
        ASSERT_EQ(history[line].message, fmt::format("line {}", line));
        ASSERT_EQ(history[line].client_id, speakers[line % 2]);
    }
}

TEST_F(ClientBot, chat_that_is_sent_again_after_a_lost_answer_is_stored_once) {
    BotProcess bot(master_, "alpha", &game_);
    const auto bot_store = create_storage(bot.database());
    master_.kill();
    game_.join(1, {.name = "Rico", .guid = "RICO"});
    game_.say(1, "first");
    game_.say(1, "second");
    ASSERT_TRUE(eventually([&] { return has_queued(*bot_store, "second"); }));
    bot.kill();

    // The master receives the queued events, but the bot does not learn of it.
    master_.start();
    Json events = Json::array();
    for (const SyncQueueEntry& row : bot_store->dequeue_sync(-1)) {
        events.push_back(Json::parse(row.payload));
    }
    const Json batch = {{"server_id", bot.id()}, {"events", events}};
    ASSERT_EQ(internal_api(bot).post("/events", batch).status, 200);

    bot.start();
    bot.expect_output("Drained queued sync items");
    EXPECT_THAT(fleet_store_->get_chat_messages_by_server(bot.id(), 10, {}), testing::SizeIs(2));
}

TEST_F(ClientBot, bots_that_share_a_database_send_only_their_own_chat) {
    test::GameServer other_game;
    const BotProcess alpha(master_, "alpha", &game_);
    const std::string database = alpha.database();
    const BotProcess beta(master_, "beta", &other_game, {{"quorvane", {{"database", database}}}});
    const auto shared_store = create_storage(database);
    master_.kill();
    for (test::GameServer* game : {&game_, &other_game}) {
        game->join(1, {.name = "Rico", .guid = "RICO"});
        game->say(1, fmt::format("on port {}", game->port()));
        ASSERT_TRUE(eventually(
            [&] { return has_queued(*shared_store, fmt::format("on port {}", game->port())); }));
    }
    master_.start();
    ASSERT_TRUE(eventually([&] { return shared_store->dequeue_sync(-1).empty(); }, 60s));
    for (const auto& [bot, game] : {std::pair(&alpha, &game_), std::pair(&beta, &other_game)}) {
        const auto chat = fleet_store_->get_chat_messages_by_server(bot->id(), 10, {});
        ASSERT_THAT(chat, testing::SizeIs(1));
        EXPECT_EQ(chat[0].message, fmt::format("on port {}", game->port()));
    }
}

TEST_F(ClientBot, a_player_group_gives_rights_on_its_server_only) {
    test::GameServer other_game;
    const BotProcess alpha(master_, "alpha", &game_);
    const BotProcess beta(master_, "beta", &other_game);
    game_.join(1, {.name = "Rico", .guid = "RICO"});
    other_game.join(1, {.name = "Rico", .guid = "RICO"});

    const Storage::Id group = fleet_store_->create_player_group("Admins", "");
    fleet_store_->upsert_player_group_member(group, "RICO", bits_of_level(level::admin), "");
    fleet_store_->set_server_player_groups(alpha.id(), {group});
    EXPECT_TRUE(eventually([&] { return has_level(game_, level::admin); }));

    // A push that has the second player was made after the first one got their rights.
    game_.join(2, {.name = "Ana", .guid = "ANA"});
    ASSERT_TRUE(eventually([&] { return fleet_store_->get_client_by_guid("ANA").has_value(); }));
    EXPECT_EQ(fleet_store_->get_client_by_guid("RICO")->group_bits, 0U);
    EXPECT_TRUE(has_level(other_game, level::guest));

    fleet_store_->set_server_player_groups(alpha.id(), {});
    EXPECT_TRUE(eventually([&] { return has_level(game_, level::guest); }));
}

TEST_F(ClientBot, stores_a_ban_that_arrives_while_it_loads_the_players) {
    // Each player takes one paced RCON command, so the last slot is unknown for some seconds.
    for (int slot = 0; slot < 15; ++slot) game_.join(slot, {});
    game_.join(15, {.name = "Cheater", .guid = "CHEATER"});
    const test::ApiClient& api = master_.api();
    const BotProcess bot(master_, "alpha", &game_);

    const std::string path = fmt::format("/servers/{}/ban", bot.id());
    ASSERT_TRUE(eventually([&] { return api.post(path, {{"cid", "15"}}).status == 200; }));
    ASSERT_TRUE(game_.wait_for("clientkick 15", 60s));

    game_.join(15, {.name = "Cheater", .guid = "CHEATER"});
    EXPECT_TRUE(game_.wait_for("clientkick 15", 30s));
}

}  // namespace
}  // namespace qv
