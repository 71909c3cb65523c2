#include "fixture.h"
#include "model/chat.h"
#include "net/certificates.h"
#include "net/http_server.h"
#include "net/websocket_client.h"
#include "support/certificates.h"
#include "sync/master/pushes.h"
#include "sync/master/server_config.h"

namespace qv::sync {
namespace {

using test::eventually;
using Socket = std::unique_ptr<net::WebSocketClient>;

class BotWebSocket : public MasterTest {
protected:
    struct Bot {
        net::TlsFiles tls;
        Storage::Id id;
    };

    BotWebSocket() {
        const auto own = certificates.issue("master");
        InternalApiOptions options;
        options.config.bind_address = "127.0.0.1";
        options.config.port = 0;
        options.config.tls_cert = own.certificate;
        options.config.tls_key = own.key;
        options.config.ca_cert = certificates.ca();
        listener = api.emplace(master, options).listen();
    }

    Bot add_bot(const std::string& name) {
        const auto files = certificates.issue(name);
        return {{files.certificate, files.key, certificates.ca()},
                register_bot(net::cert_fingerprint(files.certificate))};
    }

    Socket open(const Bot& bot) const {
        return std::make_unique<net::WebSocketClient>(
            fmt::format("https://localhost:{}/internal/ws", listener->port()),
            net::WebSocketOptions{bot.tls});
    }

    Socket open(const Bot& bot, const SyncMessage& first) const {
        Socket socket = open(bot);
        send(socket, first);
        return socket;
    }

    Socket connect(const Bot& bot) {
        Socket socket = open(bot, heartbeat(bot.id));
        EXPECT_TRUE(eventually([&] { return master.connections.contains(bot.id); }));
        return socket;
    }

    static SyncMessage heartbeat(Storage::Id id, std::uint32_t players = 0) {
        return message::Heartbeat{{id, "online", "casa", players, 16}};
    }

    static void send(const Socket& socket, const SyncMessage& sent) {
        socket->send(record::to_json(sent));
    }

    template <class Kind>
    static Kind receive(const Socket& socket) {
        return std::get<Kind>(record::from_json<SyncMessage>(socket->receive(30s).value()));
    }

    // Sends a command to alpha while its socket is read, as a bot does.
    void expect_command_arrives(const Socket& socket) const {
        auto result = std::async(
            std::launch::async, [&] { return master.send_to_server(alpha.id, remote::Say{"hi"}); });
        EXPECT_EQ(std::get<remote::Say>(receive<message::Command>(socket).action).message, "hi");
        while (result.wait_for(0s) != std::future_status::ready) socket->receive(10ms);
        EXPECT_EQ(result.get(), SendResult::Sent);
    }

    bool logged(std::string_view text) const {
        return eventually([&] { return log.text().find(text) != std::string::npos; });
    }

    test::Certificates certificates;
    std::unique_ptr<net::HttpServer> listener;
    const Bot alpha = add_bot("alpha");
    const Bot beta = add_bot("beta");
};

TEST_F(BotWebSocket, commands_and_configurations_reach_a_connected_bot) {
    EXPECT_EQ(master.send_to_server(alpha.id, remote::Say{"hi"}), SendResult::NotConnected);
    const Socket socket = connect(alpha);
    expect_command_arrives(socket);
    persist_server_config(*storage, &master, alpha.id, {"192.0.2.5", 27965, "pw"});

    EXPECT_EQ(receive<message::ConfigUpdate>(socket).config_version, 1);
    EXPECT_EQ(server(alpha.id).port, 27965);
}

TEST_F(BotWebSocket, a_bot_reports_status_chat_penalties_and_answers) {
    const Socket socket = connect(alpha);
    const Socket other = connect(beta);
    const auto answer = ask_bot(alpha.id);
    PenaltySync penalty;
    penalty.penalty_type = "Ban";
    penalty.client_guid = "G";
    penalty.scope = PenaltyScope::Global;
    penalty.server_id = alpha.id;

    socket->send("not a message");
    send(socket, heartbeat(alpha.id, 5));
    const EventPayload chat{"9", now(), 0, {}, {{"Text", "gg"}, {"guid", "G"}}};
    send(socket, message::EventBatch{{beta.id, {chat}}});
    send(socket, message::Penalty{penalty});
    send(socket,
         message::Response{master.bot_requests.take(alpha.id).at(0).id, response::MapList{}});

    ASSERT_EQ(answer.wait_for(30s), std::future_status::ready);
    EXPECT_EQ(server(alpha.id).player_count, 5u);
    EXPECT_EQ(storage->get_chat_messages(10, {}).at(0).server_id, alpha.id);
    EXPECT_EQ(storage->get_penalties_by_server(alpha.id, 10).size(), 1u);
    EXPECT_EQ(receive<message::GlobalPenalty>(other).client_guid, "G");
    EXPECT_EQ(socket->receive(50ms), std::nullopt);
}

TEST_F(BotWebSocket, a_bot_that_acts_for_another_is_disconnected) {
    const Socket victim = connect(alpha);
    EXPECT_THROW(open(beta, heartbeat(alpha.id))->receive(30s), net::HttpError);
    EXPECT_THROW(open(beta, message::Status{})->receive(30s), net::HttpError);
    const message::Heartbeat oversized{{beta.id, std::string(100'000, 'x')}};
    EXPECT_THROW(open(beta, oversized)->receive(30s), net::HttpError);

    ask_bot(alpha.id);
    const std::string request_id = master.bot_requests.take(alpha.id).at(0).id;
    PenaltySync penalty;
    penalty.server_id = alpha.id;
    for (const SyncMessage& forged :
         {heartbeat(alpha.id, 9), SyncMessage(message::Penalty{penalty}),
          SyncMessage(message::Response{request_id, response::MapList{}})}) {
        const Socket socket = open(beta, heartbeat(beta.id));
        send(socket, forged);
        EXPECT_THROW(socket->receive(30s), net::HttpError);
    }
    EXPECT_EQ(server(alpha.id).player_count, 0u);
    EXPECT_TRUE(master.bot_requests.recipient_of(request_id));
    expect_command_arrives(victim);
}

TEST_F(BotWebSocket, a_bot_that_claimed_an_unused_id_gets_nothing_of_its_later_owner) {
    const Socket squatter = connect({beta.tls, beta.id + 1});
    const Bot gamma = add_bot("gamma");
    ASSERT_EQ(gamma.id, beta.id + 1);

    persist_server_config(*storage, &master, gamma.id, {"192.0.2.5", 27965, "secret"});
    EXPECT_THROW(squatter->receive(30s), net::HttpError);
    listener.reset();  // waits for the clean-up
    EXPECT_EQ(server(gamma.id).status, "online");
}

TEST_F(BotWebSocket, only_the_end_of_the_current_connection_marks_the_server_offline) {
    const Socket first = connect(alpha);
    Socket second = connect(alpha);
    EXPECT_THROW(first->receive(30s), net::HttpError);
    ASSERT_TRUE(logged("Client WS disconnected"));
    expect_command_arrives(second);
    EXPECT_EQ(server(alpha.id).status, "online");

    const auto last_seen = server(alpha.id).last_seen;
    second.reset();
    ASSERT_TRUE(logged("marked offline"));
    EXPECT_FALSE(master.connections.contains(alpha.id));
    EXPECT_EQ(server(alpha.id).status, "offline");
    EXPECT_EQ(server(alpha.id).last_seen, last_seen);
}

TEST_F(BotWebSocket, a_certificate_at_its_limit_loses_its_oldest_connection) {
    const Socket other = connect(alpha);
    const Socket first = connect(beta);
    std::vector<Socket> unidentified;
    for (std::size_t i = 0; i < BotConnections::connections_per_certificate; ++i) {
        unidentified.push_back(open(beta));
    }
    EXPECT_THROW(first->receive(30s), net::HttpError);
    ASSERT_TRUE(eventually([&] { return !master.connections.contains(beta.id); }));

    const Socket latest = connect(beta);
    EXPECT_THROW(unidentified[0]->receive(30s), net::HttpError);
    for (std::size_t i = 1; i < unidentified.size(); ++i) {
        EXPECT_FALSE(unidentified[i]->is_closed_by_server()) << i;
    }
    expect_command_arrives(other);
}

TEST_F(BotWebSocket, a_bot_that_does_not_read_misses_penalties_and_stays_connected) {
    const Socket silent = connect(alpha);
    PenaltySync penalty;
    penalty.scope = PenaltyScope::Global;
    penalty.reason = std::string(1'000'000, 'x');
    while (log.text().find("the queue is full") == std::string::npos)
        forward_penalty(master.connections, beta.id, penalty);
    // A wait for each of these would exceed the time limit of the test program.
    penalty.reason = "spam";
    for (int i = 0; i < 1000; ++i) forward_penalty(master.connections, beta.id, penalty);
    EXPECT_EQ(receive<message::GlobalPenalty>(silent).reason.size(), 1'000'000U);
    EXPECT_TRUE(master.connections.contains(alpha.id));
}

TEST_F(BotWebSocket, a_bot_that_does_not_read_fails_commands_but_not_a_configuration_save) {
    const Socket socket = connect(alpha);
    EXPECT_EQ(persist_server_config(*storage, &master, alpha.id, {}), 1);
    EXPECT_EQ(master.send_to_server(alpha.id, remote::Say{"hi"}), SendResult::Failed);
    EXPECT_TRUE(eventually([&] { return !master.connections.contains(alpha.id); }));
}

}  // namespace
}  // namespace qv::sync
