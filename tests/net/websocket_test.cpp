#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/socket.h>

#include "base/queue.h"
#include "net/http_server.h"
#include "net/listen.h"
#include "net/websocket_client.h"
#include "support/certificates.h"
#include "support/free_port.h"
#include "support/hosts_file.h"
#include "support/raw_client.h"

namespace qv::net {
namespace {

using namespace std::chrono_literals;

// Puts every message, and finally "closed", into a queue.
class Recorder : public WebSocket::Receiver {
public:
    explicit Recorder(Queue<std::string>& events) : events_(events) {}
    void on_message(const std::string& data, bool) override { events_.push(data); }
    void on_closed() override { events_.push("closed"); }

private:
    Queue<std::string>& events_;
};

class WebSocketTest : public testing::Test {
protected:
    void start_server(std::chrono::milliseconds idle = 60s) {
        server.emplace(
            ServerOptions{
                .name = "test", .address = "0.0.0.0:0", .tls = tls, .websocket_idle = idle},
            [this](const Request&) { return upgrade(); });
    }

    Response upgrade() {
        Response response;
        response.websocket = [this](std::shared_ptr<WebSocket> socket) {
            socket->set_receiver(std::make_unique<Recorder>(events));
            sockets.push(std::move(socket));
        };
        return response;
    }

    std::string url(std::string_view host = "localhost") const {
        return fmt::format("https://{}:{}/ws", host, server->port());
    }

    static auto text(std::string value) { return std::make_shared<std::string>(std::move(value)); }

    test::Certificates certificates;
    test::Certificates::Pair pair = certificates.issue("peer");
    TlsFiles tls{pair.certificate, pair.key, certificates.ca()};
    Queue<std::string> events{1000};
    Queue<std::shared_ptr<WebSocket>> sockets{10};
    std::optional<HttpServer> server;
};

TEST_F(WebSocketTest, counts_unfinished_messages_towards_the_buffer_limit) {
    server.emplace(ServerOptions{.name = "test",
                                 .address = "127.0.0.1:0",
                                 .body_limit = 1000,
                                 .buffer_limit = 1000,
                                 .websocket_idle = 1h},
                   [this](const Request&) { return upgrade(); });
    // A masked text frame that announces 768 bytes.
    const std::string unfinished = std::string("\x81\xfe\x03\0\0\0\0\0", 8) + std::string(600, 'x');
    test::RawClient first(server->port());
    test::RawClient second(server->port());
    for (test::RawClient* client : {&first, &second}) {
        ASSERT_TRUE(client->upgrade("/ws"));
        client->send(unfinished);
    }
    EXPECT_EQ(events.pop_for(30s), "closed");

    for (test::RawClient* client : {&first, &second}) client->send(std::string(768 - 600, 'x'));
    EXPECT_EQ(events.pop_for(30s), std::string(768, 'x'));
}

TEST_F(WebSocketTest, the_body_of_an_upgrade_request_stops_counting_towards_the_buffer_limit) {
    constexpr std::size_t limit = 100'000;
    server.emplace(
        ServerOptions{
            .name = "test", .address = "127.0.0.1:0", .body_limit = limit, .buffer_limit = limit},
        [this](const Request&) { return upgrade(); });
    test::RawClient first(server->port());
    test::RawClient second(server->port());
    for (test::RawClient* client : {&first, &second}) {
        client->send(fmt::format(
            "GET /ws HTTP/1.1\r\nHost: localhost\r\nConnection: upgrade\r\nUpgrade: websocket\r\n"
            "Sec-WebSocket-Version: 13\r\nSec-WebSocket-Key: cXVvcnZhbmUtdGVzdC1rZQ==\r\n"
            "Content-Length: {}\r\n\r\n{}",
            limit, std::string(limit, 'x')));
        EXPECT_THAT(client->read_to("\r\n", 30s), testing::StartsWith("HTTP/1.1 101 "));
    }
}

TEST_F(WebSocketTest, carries_messages_both_ways_in_order_and_reports_the_end) {
    start_server();
    std::optional<WebSocketClient> client(std::in_place, url(), WebSocketOptions{tls});
    EXPECT_EQ(client->receive(10ms), std::nullopt);
    for (int i = 0; i < 100; ++i) client->send(std::to_string(i));
    for (int i = 0; i < 100; ++i) ASSERT_EQ(events.pop_for(30s), std::to_string(i));

    const std::string large(2'000'000, 'x');
    EXPECT_TRUE((*sockets.pop())->send_for(text(large), 30s));
    EXPECT_EQ(client->receive(30s), large);

    client.reset();
    EXPECT_EQ(events.pop_for(30s), "closed");
}

TEST_F(WebSocketTest, a_stop_request_ends_a_wait_and_the_end_of_the_server_is_an_error) {
    start_server();
    WebSocketClient client(url("127.0.0.1"), {tls});
    std::stop_source stop;
    const std::jthread stopper([&] { sockets.pop(), stop.request_stop(); });
    EXPECT_EQ(client.receive(1h, stop.get_token()), std::nullopt);

    server.reset();
    EXPECT_EQ(events.pop_for(0s), "closed");
    EXPECT_THROW(client.receive(30s), HttpError);
    EXPECT_THROW(client.send("late"), HttpError);
}

TEST_F(WebSocketTest, the_client_checks_the_issuer_and_the_name_of_the_server) {
    start_server();
    const test::Certificates other;
    EXPECT_THROW(WebSocketClient(url(), {{pair.certificate, pair.key, other.ca()}}), HttpError);
    EXPECT_THROW(WebSocketClient(url("127.0.0.2"), {tls}), HttpError);
}

TEST_F(WebSocketTest, reaches_a_server_that_has_an_address_whose_packets_are_dropped) {
    const test::HostsFile hosts("127.0.0.1 localhost\n127.0.0.2 localhost\n");
    if (!hosts.is_in_use()) GTEST_SKIP() << "needs root";
    const std::string address = address_text("127.0.0.2", test::free_port());
    server.emplace(ServerOptions{.name = "test", .address = address, .tls = tls},
                   [this](const Request&) { return upgrade(); });
    const Descriptor full = bind_reuse(address_text("127.0.0.1", server->port()));
    ASSERT_EQ(::listen(full.get(), 0), 0);
    const test::RawClient only_connection(server->port());
    WebSocketClient(url(), {tls}).send("hello");
    EXPECT_EQ(events.pop_for(30s), "hello");
}

TEST_F(WebSocketTest, a_bounded_send_gives_up_on_a_full_queue_and_keeps_the_connection) {
    start_server();
    const WebSocketClient client(url(), {tls});
    const auto socket = *sockets.pop();
    const auto large = text(std::string(500'000, 'x'));
    int accepted = 0;
    while (accepted < 1000 && socket->send_for(large, 200ms)) ++accepted;
    EXPECT_LT(accepted, 1000);
    EXPECT_TRUE(socket->is_open());
}

TEST_F(WebSocketTest, pings_keep_a_silent_peer_and_drop_a_dead_one) {
    start_server(2s);
    WebSocketClient client(url(), {tls});
    EXPECT_EQ(client.receive(3s), std::nullopt);
    EXPECT_EQ(events.pop_for(30s), "closed");  // outside receive() no ping is answered
}

}  // namespace
}  // namespace qv::net
