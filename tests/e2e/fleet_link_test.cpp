#include <fmt/format.h>
#include <gmock/gmock.h>
#include <sys/wait.h>

#include <algorithm>
#include <csignal>
#include <future>
#include <set>

#include "config/config.h"
#include "model/chat.h"
#include "model/fleet.h"
#include "net/http_server.h"
#include "net/websocket_client.h"
#include "storage/create_storage.h"
#include "support/eventually.h"
#include "support/fake_systemd.h"
#include "support/fleet.h"

// Remote commands that arrive late, a master that is restored while its fleet does not notice, chat
// during a restart, and a certificate that uses all it can.
namespace qv::test {
namespace {

using namespace std::chrono_literals;

class FleetLink : public testing::Test {
protected:
    static void freeze(const FleetProcess& process) {
        process.program().signal(SIGSTOP);
        siginfo_t info{};
        ASSERT_EQ(waitid(P_PID, process.program().pid(), &info, WSTOPPED), 0);
    }

    static void resume(const FleetProcess& process) { process.program().signal(SIGCONT); }

    static std::string route(const BotProcess& bot, std::string_view path) {
        return fmt::format("/servers/{}{}", bot.id(), path);
    }

    // Waits until the bot is connected and has received the command.
    void send(const BotProcess& bot, std::string_view path, const Json& body) {
        ASSERT_TRUE(eventually([&] { return api_.post(route(bot, path), body).status == 200; }));
    }

    // Commands run in order, so all that were received before this one are done.
    void finish_commands(const BotProcess& bot) {
        send(bot, "/rcon", {{"command", "set marker 1"}});
        ASSERT_TRUE(game_.wait_for("set marker 1", 60s));
    }

    void join(const BotProcess& bot, int slot, const std::string& guid) {
        game_.join(slot, {.name = guid, .guid = guid});
        ASSERT_TRUE(eventually(
            [&] { return api_.get(route(bot, "/players")).body.find(guid) != std::string::npos; }));
    }

    static bool is_banned(const BotProcess& bot, const std::string& guid) {
        const auto store = create_storage(bot.database());
        return store->is_banned(store->get_client_by_guid(guid).value().id);
    }

    void back_up_master() { copy_database(master_.directory(), backup_.path()); }
    void restore_master() { copy_database(backup_.path(), master_.directory()); }

    void save_bot_name(const BotProcess& bot, std::string_view name) {
        const Json config = {{"address", "127.0.0.1"},
                             {"port", game_.port()},
                             {"rcon_password", game_.password()},
                             {"game_log", game_.log_path()},
                             {"bot", {{"bot_name", name}}}};
        ASSERT_EQ(api_.put(route(bot, "/config"), config).status, 200);
    }

    GameServer game_;
    MasterProcess master_;
    const ApiClient& api_ = master_.api();
    const TempDir backup_;

private:
    void copy_database(const std::filesystem::path& from, const std::filesystem::path& to) {
        master_.stop();
        for (const char* file : {"quorvane.db", "quorvane.db-wal", "quorvane.db-shm"}) {
            std::filesystem::remove(to / file);
            if (exists(from / file)) copy_file(from / file, to / file);
        }
        master_.start();
        master_.expect_output("Master server running");
    }
};

TEST_F(FleetLink, a_kick_or_ban_with_a_guid_spares_the_newcomer_in_the_slot) {
    const BotProcess bot(master_, "alpha", &game_);
    join(bot, 2, "CHEATER");
    game_.leave(2);
    join(bot, 2, "NEWCOMER");
    join(bot, 5, "CAMPER");

    send(bot, "/kick", {{"cid", "2"}, {"guid", "CHEATER"}});
    send(bot, "/kick", {{"cid", "2"}, {"guid", ""}});  // a player without a GUID
    send(bot, "/ban", {{"cid", "2"}, {"guid", "CHEATER"}});
    send(bot, "/ban", {{"cid", "2"}, {"guid", "NEVER_SEEN"}});
    send(bot, "/ban", {{"cid", "2"}, {"duration_minutes", 5}, {"guid", "CAMPER"}});
    finish_commands(bot);

    EXPECT_THAT(game_.kicked_guids(), testing::ElementsAre("CAMPER"));
    EXPECT_EQ(game_.slots(), std::vector{2});
    EXPECT_TRUE(is_banned(bot, "CHEATER"));
    EXPECT_TRUE(is_banned(bot, "CAMPER"));
    EXPECT_FALSE(is_banned(bot, "NEWCOMER"));

    send(bot, "/kick", Json::array({"2"}));
    EXPECT_TRUE(game_.wait_for("clientkick 2"));
}

TEST_F(FleetLink, a_frozen_bot_drops_a_ban_that_was_answered_with_500) {
    const BotProcess bot(master_, "alpha", &game_);
    join(bot, 2, "RICO");
    finish_commands(bot);

    freeze(bot);
    EXPECT_EQ(api_.post(route(bot, "/ban"), {{"cid", "2"}}).status, 500);
    resume(bot);
    finish_commands(bot);

    EXPECT_EQ(game_.slots(), std::vector{2});
    EXPECT_FALSE(is_banned(bot, "RICO"));
}

TEST_F(FleetLink, a_stopping_master_answers_a_command_that_waits_for_a_frozen_bot) {
    const BotProcess bot(master_, "alpha", &game_);
    finish_commands(bot);
    freeze(bot);
    auto answer = std::async(std::launch::async,
                             [&] { return api_.post(route(bot, "/kick"), {{"cid", "2"}}); });
    master_.expect_output("Remote kick");
    EXPECT_EQ(master_.stop(), 0);
    EXPECT_NE(answer.get().status, 0) << "no answer";
}

TEST_F(FleetLink, a_restored_master_gets_back_a_bot_and_a_hub_whose_ids_it_gave_away) {
    const FakeSystemd systemd;
    back_up_master();
    const HubProcess hub(master_, "edge");
    const BotProcess bot(master_, "alpha", &game_);
    join(bot, 1, "RICO");

    freeze(bot);
    freeze(hub);
    restore_master();
    ASSERT_EQ(master_.pair("other", "server", backup_.path()).id, bot.id());
    ASSERT_EQ(master_.pair("other", "hub", backup_.path()).id, hub.id());
    game_.say(1, "hello again");
    resume(bot);
    resume(hub);

    const auto store = create_storage(master_.database());
    EXPECT_TRUE(eventually(
        [&] { return store->get_chat_messages_by_server(bot.id() + 1, 10, {}).size() == 1; }, 60s));
    EXPECT_TRUE(
        eventually([&] { return !store->get_host_metrics(hub.id() + 1, Time()).empty(); }, 60s));
}

TEST_F(FleetLink, a_restored_master_lists_a_bot_without_a_configuration_again) {
    back_up_master();
    const BotProcess bot(master_, "alpha", nullptr, {{"client", {{"heartbeat_interval", 3600}}}});
    ASSERT_TRUE(eventually([&] { return api_.get(route(bot, "")).json().contains("version"); }))
        << "no heartbeat";
    freeze(bot);
    restore_master();
    ASSERT_EQ(master_.pair("other", "server", backup_.path()).id, bot.id());
    resume(bot);
    const auto store = create_storage(master_.database());
    EXPECT_TRUE(eventually([&] { return store->get_server(bot.id() + 1).has_value(); }, 60s));
}

TEST_F(FleetLink, chat_reaches_the_master_although_the_bot_restarts_for_a_new_configuration) {
    const Json plugins = Json::parse(R"([{"name": "spamcontrol", "enabled": false}])");
    BotProcess bot(master_, "alpha", &game_, {{"plugins", plugins}});
    join(bot, 1, "RICO");
    save_bot_name(bot, "new");
    bot.expect_output("exiting for restart");
    freeze(master_);  // as on a slow network, most of the chat has to wait in the bot
    for (int line = 0; line < 50; ++line) {
        game_.say(1, std::to_string(line));
        std::this_thread::sleep_for(2ms);
    }
    eventually([&] { return bot.program().has_exited(); }, 2s);  // only if it loses the chat
    resume(master_);
    ASSERT_EQ(bot.program().wait(60s), 0);
    bot.start();

    const auto texts = [](const std::vector<ChatMessage>& lines) {
        std::set<std::string> found;
        for (const ChatMessage& line : lines) found.insert(line.message);
        return found;
    };
    // A line that is said while the process ends may reach neither store.
    const auto known_to_bot = texts(create_storage(bot.database())->get_chat_messages(100, {}));
    EXPECT_FALSE(known_to_bot.empty());
    const auto store = create_storage(master_.database());
    EXPECT_TRUE(eventually([&] {
        const auto received = texts(store->get_chat_messages_by_server(bot.id(), 100, {}));
        return std::ranges::includes(received, known_to_bot);
    }));
}

TEST_F(FleetLink, one_certificate_does_not_keep_out_the_other_bots) {
    const BotProcess bot(master_, "alpha", &game_);
    join(bot, 2, "RICO");
    const Certificates::Pair own = master_.pair("intruder", "server", backup_.path()).files;
    const net::TlsFiles tls{own.certificate, own.key, master_.certificates().ca()};
    const Json penalty = {{"origin_id", 1},        {"penalty_type", "Ban"},
                          {"client_guid", "X"},    {"client_name", "X"},
                          {"admin_name", nullptr}, {"reason", std::string(100'000, 'x')},
                          {"duration", nullptr},   {"scope", "global"},
                          {"server_id", 999},      {"timestamp", "2025-01-31T18:04:05Z"}};
    // More sockets than the master has worker threads; each takes four descriptors.
    net::raise_descriptor_limit();
    std::vector<std::unique_ptr<net::WebSocketClient>> sockets;  // nobody reads from them
    for (int id = 1000; id < 1450; ++id) {
        sockets.push_back(std::make_unique<net::WebSocketClient>(
            master_.sync_url() + "/internal/ws", net::WebSocketOptions{tls}));
        if (id % 4 == 0) continue;  // not identified
        const Json heartbeat = {{"server_id", id},
                                {"status", "online"},
                                {"current_map", nullptr},
                                {"player_count", 0},
                                {"max_clients", 16}};
        sockets.back()->send(Json{{"type", "Heartbeat"}, {"payload", heartbeat}}.dump());
        sockets.back()->send(Json{{"type", "Penalty"}, {"payload", penalty}}.dump());
    }
    const auto open_count = [&] {
        return std::ranges::count_if(
            sockets, [](const auto& socket) { return !socket->is_closed_by_server(); });
    };
    EXPECT_TRUE(eventually([&] { return open_count() <= 4; })) << open_count() << " are open";

    send(bot, "/kick", {{"cid", "2"}});
    EXPECT_TRUE(game_.wait_for("clientkick 2"));
    game_.join(3, {.name = "Ana"});
    game_.join(4, {.name = "Bo"});
    const auto store = create_storage(master_.database());
    EXPECT_TRUE(eventually([&] { return store->get_server(bot.id())->player_count == 2; }));
}

TEST_F(FleetLink, a_bot_applies_a_configuration_saved_after_a_restore) {
    BotProcess bot(master_, "alpha", &game_);
    back_up_master();
    save_bot_name(bot, "before");
    ASSERT_EQ(bot.program().wait(60s), 0);
    bot.start();
    finish_commands(bot);

    freeze(bot);
    restore_master();
    save_bot_name(bot, "after");  // under the version that the bot has applied already
    resume(bot);

    EXPECT_EQ(bot.program().wait(60s), 0);
    EXPECT_EQ(QuorvaneConfig::from_file(bot.config_path()).quorvane.bot_name, "after");
}

}  // namespace
}  // namespace qv::test
