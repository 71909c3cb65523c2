#include "core/bot_context.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/log.h"
#include "base/queue.h"
#include "parsers/urbanterror/urban_terror_parser.h"
#include "storage/create_storage.h"
#include "support/game_server.h"

namespace qv {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;

struct Actions : testing::Test {
    test::GameServer server;
    RconClient rcon = server.unpaced_client();
    std::unique_ptr<Storage> storage = create_storage("sqlite://:memory:");
    GameState game{"iourt43"};
    EventRegistry registry;
    UrbanTerrorParser parser{rcon, registry};
    Clients clients;
    Queue<Event> events{1};
    BotContext bot{rcon, *storage, game, registry, parser, clients, [this](Event event) {
                       return events.try_push(event);
                   }};

    // A stored player in slot 3.
    std::int64_t join() {
        Client player("GUID", "Rico");
        player.id = storage->save_client(player);
        clients.connect("3", player);
        return player.id;
    }
};

TEST_F(Actions, publish_a_kick_event) {
    bot.kick("3", "too loud");
    const Event event = *events.pop();
    EXPECT_EQ(registry.get_key(event.event_type), "EVT_CLIENT_KICK");
    EXPECT_EQ(event.client_id, 3);
    EXPECT_EQ(*event.text(), "too loud");
    EXPECT_TRUE(server.wait_for("clientkick 3"));
}

TEST_F(Actions, are_sent_when_the_event_queue_is_full) {
    const log::Capture log;
    bot.kick("3", "");
    bot.ban(bot.player_in_slot("4"), "");
    EXPECT_TRUE(server.wait_for("banclient 4"));
    EXPECT_THAT(log.text(), HasSubstr("WARN"));
}

TEST_F(Actions, store_a_temporary_ban) {
    const std::int64_t id = join();
    bot.temp_ban(bot.player_in_slot("3"), "team kills", 30, std::nullopt, "tk");
    EXPECT_TRUE(server.wait_for("clientkick 3"));
    EXPECT_TRUE(storage->is_banned(id));
    const Penalty ban = *storage->get_last_penalty(id, PenaltyType::TempBan);
    EXPECT_EQ(ban.duration, 30);
    EXPECT_EQ(ban.reason, "team kills");
    EXPECT_EQ(ban.keyword, "tk");
    ASSERT_TRUE(ban.time_expire);
    EXPECT_NEAR(unix_seconds(*ban.time_expire), unix_seconds(now()) + 30 * 60, 5);
}

TEST_F(Actions, accept_the_maximum_ban_duration) {
    const std::int64_t id = join();
    bot.temp_ban(bot.player_in_slot("3"), "", 4'294'967'295);
    EXPECT_TRUE(storage->is_banned(id));
}

TEST_F(Actions, remove_a_player_also_when_his_ban_cannot_be_stored) {
    join();
    clients.update("3", [](Client& player) { player.id = 999; });  // the store knows no such player
    EXPECT_FALSE(bot.temp_ban(bot.player_in_slot("3"), "", 30).stored);
    EXPECT_TRUE(server.wait_for("clientkick 3"));
    EXPECT_EQ(registry.get_key(events.pop()->event_type), "EVT_CLIENT_KICK");
}

TEST_F(Actions, show_big_text_on_one_line) {
    bot.bigtext("Final\nmatch");
    EXPECT_THAT(server.commands(), ElementsAre("bigtext \"Final match\""));
}

TEST_F(Actions, store_a_ban_before_the_first_command_is_sent) {
    const std::int64_t id = join();
    server.ignore("banclient");
    const std::jthread admin([&] { bot.ban(bot.player_in_slot("3"), "cheating"); });
    ASSERT_TRUE(server.wait_for("banclient 3"));
    EXPECT_TRUE(storage->is_banned(id));
    EXPECT_TRUE(server.wait_for("clientkick 3"));
}

TEST_F(Actions, recheck_the_slot_and_discard_messages_while_commands_wait) {
    join();
    clients.connect("4", Client("GUID4", "Ana"));
    // Holds the sender thread until everything is queued.
    Queue<bool> gate(1);
    rcon.execute("say first", {.priority = Priority::penalty, .wait = false, .precondition = [&] {
                                   return gate.pop().value();
                               }});
    bot.queued(Priority::announcement).message("3", "welcome");
    bot.queued(Priority::announcement).message("4", "welcome");
    bot.queued(Priority::announcement).kick("4", "");
    bot.queued(Priority::announcement).mute(bot.player_in_slot("5"), 60);
    const BotContext plugin = bot.queued(Priority::announcement);
    plugin.message("3", "the reason");
    plugin.kick("3", "");
    clients.connect("4", Client("GUID5", "Successor"));
    gate.push(true);

    ASSERT_TRUE(rcon.flush(Priority::poll, 30s));
    EXPECT_THAT(server.commands(),
                ElementsAre("say first", "tell 3 the reason", "clientkick 3", "mute 5 60"));
}

TEST_F(Actions, report_a_stored_ban_although_the_kick_fails) {
    join();
    rcon = RconClient(server.address(), "wrong", RconTiming{.silence_timeout = 10s});
    const BanResult result = bot.temp_ban(bot.player_in_slot("3"), "", 30);
    EXPECT_TRUE(result.stored);
    EXPECT_EQ(result.kick, Delivery::unanswered);
}

TEST_F(Actions, show_a_rejected_password_only_on_the_console) {
    rcon = RconClient(server.address(), "wrong", RconTiming{.silence_timeout = 10s});
    EXPECT_EQ(bot.console("status"), "Bad rconpassword.\n");
    EXPECT_THROW(bot.say("hello"), RconPasswordError);
}

}  // namespace
}  // namespace qv
