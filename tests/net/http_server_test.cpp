#include "net/http_server.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <latch>
#include <vector>

#include "base/descriptor.h"
#include "base/error.h"
#include "base/log.h"
#include "base/queue.h"
#include "base/text.h"
#include "base/thread.h"
#include "support/raw_client.h"

namespace qv::net {
namespace {

using namespace std::chrono_literals;
using test::RawClient;
using testing::HasSubstr;
using testing::StartsWith;

const std::string get_hello = "GET /hello HTTP/1.1\r\nHost: localhost\r\n\r\n";

ServerOptions options() {
    return {.name = "test", .address = "127.0.0.1:0"};
}

// Responds with a summary of the request.
Response echo(const Request& request) {
    return Response::text(
        200,
        fmt::format("{} {} ?{} [{}] {}", request.method, request.path, request.query,
                    request.body_too_large ? "too large" : request.body, request.header("X-TEST")));
}

TEST(HttpServer, answers_one_request_after_another_on_one_connection) {
    const HttpServer server(options(), echo);
    RawClient client(server.port());
    client.send("GET /a%20b?c=d%20e HTTP/1.1\r\nHost: x\r\nx-test: yes\r\n\r\n" + get_hello);
    EXPECT_THAT(client.read_to("yes"), HasSubstr("\r\n\r\nGET /a%20b ?c=d%20e [] yes"));
    EXPECT_THAT(client.read_to("[] "), HasSubstr("GET /hello ? [] "));
    client.send("HEAD /hello HTTP/1.1\r\nHost: x\r\n\r\n" + get_hello);
    EXPECT_THAT(client.read_to("\r\n\r\n"), HasSubstr("Content-Length: 17\r\n"));
    EXPECT_THAT(client.read_to("[] "), StartsWith("HTTP/1.1 200 OK"));
}

TEST(HttpServer, accepts_valid_framing_and_rejects_the_rest) {
    ServerOptions small = options();
    small.body_limit = 100;
    const HttpServer server(small, echo);
    const std::string long_text(20'000, 'x');

    struct Case {
        std::string request;
        std::string answer;
        bool stays_open;
    };
    for (const Case& each : std::vector<Case>{
             {"POST / HTTP/1.1\r\nContent-Length: 5\r\n\r\nhello", "POST / ? [hello]", true},
             {"POST / HTTP/1.1\r\nTransfer-Encoding: "
              "chunked\r\n\r\n2\r\nhe\r\n3\r\nllo\r\n0\r\n\r\n",
              "POST / ? [hello]", true},
             {"POST / HTTP/1.1\r\nExpect: 100-continue\r\nContent-Length: 2\r\n\r\nhi",
              "100 Continue\r\n\r\nHTTP/1.1 200 OK", true},
             {"GET / HTTP/1.0\r\n\r\n", "HTTP/1.0 200 OK", false},
             {"GET / HTTP/1.1\r\nConnection: close\r\n\r\n", "200 OK", false},
             // The handler decides how to respond to an oversized body.
             {"POST / HTTP/1.1\r\nContent-Length: 20000\r\n\r\n" + long_text, "[too large]", false},
             {"POST / HTTP/1.1\r\nTransfer-Encoding: chunked\r\n\r\n4e20\r\n" + long_text,
              "[too large]", false},
             {"GET / HTTP/1.1\r\nX-Test: " + long_text, "431 Request Header Fields Too Large",
              false},
             {"GET /" + long_text, "431 Request Header Fields Too Large", false},
             {"GET / HTTP/1.1\r\n" + join(std::vector<std::string>(101, "a: b\r\n"), "") + "\r\n",
              "431 Request Header Fields Too Large", false},
             {"POST / HTTP/1.1\r\nTransfer-Encoding: chunked\r\n\r\n1;" + long_text + long_text,
              "400 Bad Request", false},
             {"GET / HTTP/9.9\r\n\r\n", "400 Bad Request", false},
             {"no request at all\r\n\r\n", "400 Bad Request", false},
             {"POST / HTTP/1.1\r\nContent-Length: -1\r\n\r\n", "400 Bad Request", false},
             {"POST / HTTP/1.1\r\nContent-Length: 2\r\nTransfer-Encoding: chunked\r\n\r\n",
              "400 Bad Request", false},
             {"POST / HTTP/1.1\r\nTransfer-Encoding: gzip\r\n\r\n" + get_hello, "400 Bad Request",
              false},
             {"POST / HTTP/1.1\r\nTransfer-Encoding: chunked, x\r\n\r\n" + get_hello,
              "400 Bad Request", false},
             {std::string("\x16\x03\x01\x02\x00\x01\x00", 7) + "\r\n\r\n", "400 Bad Request",
              false}}) {
        RawClient client(server.port());
        client.send(each.request);
        EXPECT_THAT(client.read_to(each.answer), HasSubstr(each.answer))
            << each.request.substr(0, 80);
        if (each.stays_open) {
            client.send(get_hello);
            EXPECT_THAT(client.read_to("GET /hello"), HasSubstr("GET /hello"));
        } else {
            client.read_all();  // ends at once, not at its time-out
            EXPECT_FALSE(client.send(get_hello) && client.send(get_hello) &&
                         !client.read_all().empty());
        }
    }
}

TEST(HttpServer, closes_slow_connections) {
    ServerOptions short_timeouts = options();
    short_timeouts.idle = 1s;
    short_timeouts.transfer = 1s;
    const HttpServer server(short_timeouts, echo);
    for (const char* const beginning :
         {"", "GET / HT", "POST / HTTP/1.1\r\nContent-Length: 5\r\n\r\nhe"}) {
        RawClient client(server.port());
        client.send(beginning);
        const auto start = std::chrono::steady_clock::now();
        EXPECT_EQ(client.read_all(), "") << beginning;
        EXPECT_LT(std::chrono::steady_clock::now() - start, 8s) << beginning;
    }
}

TEST(HttpServer, stays_responsive_while_handlers_block) {
    std::latch release(1);
    std::latch waiting(60);
    const HttpServer server(options(), [&](const Request& request) {
        if (request.path == "/wait") {
            waiting.count_down();
            release.wait();
        }
        return echo(request);
    });
    std::vector<RawClient> waiters;
    for (int i = 0; i < 60; ++i) {
        waiters.emplace_back(server.port()).send("GET /wait HTTP/1.1\r\n\r\n");
    }
    waiting.wait();
    RawClient quick(server.port());
    quick.send(get_hello);
    EXPECT_THAT(quick.read_to("GET /hello"), HasSubstr("200 OK"));
    release.count_down();
    for (RawClient& waiter : waiters) EXPECT_THAT(waiter.read_to("GET /wait"), HasSubstr("200 OK"));
}

TEST(HttpServer, queues_requests_when_all_workers_are_busy) {
    ServerOptions narrow = options();
    narrow.workers = 2;
    std::atomic<int> running = 0;
    std::atomic<int> most = 0;
    const HttpServer server(narrow, [&](const Request& request) {
        const int now_running = ++running;
        if (now_running > most) most = now_running;
        std::this_thread::sleep_for(5ms);
        --running;
        return echo(request);
    });
    std::vector<RawClient> clients;
    for (int i = 0; i < 20; ++i) clients.emplace_back(server.port()).send(get_hello);
    for (RawClient& client : clients)
        EXPECT_THAT(client.read_to("GET /hello"), HasSubstr("200 OK"));
    EXPECT_EQ(most, 2);
}

TEST(HttpServer, finishes_a_handler_after_the_client_disconnects) {
    std::latch started(1);
    std::latch gone(1);
    Queue<std::string> finished(1);
    const HttpServer server(options(), [&](const Request& request) {
        started.count_down();
        gone.wait();
        finished.push(request.path);
        return echo(request);
    });
    {
        RawClient client(server.port());
        client.send(get_hello);
        started.wait();
    }
    gone.count_down();
    EXPECT_EQ(finished.pop_for(10s), "/hello");
}

TEST(HttpServer, stops_with_blocked_handlers_and_open_websockets) {
    std::latch started(1);
    Queue<std::shared_ptr<WebSocket>> sockets(1);
    std::optional<HttpServer> server;
    server.emplace(options(), [&](const Request& request) {
        if (request.path == "/ws") {
            Response response;
            response.websocket = [&](auto socket) { sockets.push(std::move(socket)); };
            return response;
        }
        started.count_down();
        sleep_for(1h, request.stop);
        return echo(request);
    });
    RawClient feed(server->port());
    ASSERT_TRUE(feed.upgrade("/ws"));
    const auto socket = *sockets.pop();
    RawClient waiter(server->port());
    waiter.send(get_hello);
    started.wait();

    server.reset();
    EXPECT_FALSE(socket->is_open());
    socket->send(std::make_shared<std::string>("too late"));
    EXPECT_EQ(feed.frame(), std::nullopt);
}

TEST(HttpServer, turns_a_handler_exception_into_a_logged_500) {
    const log::Capture log;
    const HttpServer server(options(), [](const Request&) -> Response { throw Error("broken"); });
    RawClient client(server.port());
    client.send(get_hello);
    EXPECT_THAT(client.read_to("error"), HasSubstr("500 Internal Server Error"));
    EXPECT_THAT(log.text(), HasSubstr("Request failed method=GET path=/hello error=broken"));
}

TEST(HttpServer, accepts_again_after_it_ran_out_of_descriptors) {
    const HttpServer server(options(), echo);
    std::vector<Descriptor> taken;
    while (true) {
        Descriptor next(open("/dev/null", O_RDONLY | O_CLOEXEC));
        if (!next) break;
        taken.push_back(std::move(next));
    }
    taken.pop_back();  // for the client's end
    const log::Capture log;
    RawClient client(server.port());
    client.send(get_hello);
    EXPECT_EQ(client.read_to("GET /hello", 500ms), "");
    taken.clear();
    EXPECT_THAT(client.read_to("GET /hello"), HasSubstr("200 OK"));
    EXPECT_THAT(log.text(), HasSubstr("Cannot accept connections for the moment"));
}

TEST(HttpServer, sends_websocket_frames_and_drops_a_slow_reader) {
    Queue<std::shared_ptr<WebSocket>> sockets(1);
    const HttpServer server(options(), [&](const Request&) {
        Response response;
        response.websocket = [&](auto socket) { sockets.push(std::move(socket)); };
        return response;
    });
    RawClient plain(server.port());
    plain.send(get_hello);
    EXPECT_THAT(plain.read_to("upgrade"), HasSubstr("400 Bad Request"));

    RawClient client(server.port());
    ASSERT_TRUE(client.upgrade("/"));
    const auto socket = *sockets.pop();
    const std::string long_text(70'000, 'x');
    for (const std::string& text : {std::string("one"), long_text, std::string("three")}) {
        socket->send(std::make_shared<std::string>(text));
    }
    EXPECT_EQ(client.frame(), "one");
    EXPECT_EQ(client.frame(), long_text);
    EXPECT_EQ(client.frame(), "three");

    const auto megabyte = std::make_shared<std::string>(1'000'000, 'x');
    for (int i = 0; i < 100 && socket->is_open(); ++i) {
        socket->send(megabyte);
        std::this_thread::sleep_for(2ms);
    }
    EXPECT_FALSE(socket->is_open());
}

}  // namespace
}  // namespace qv::net
