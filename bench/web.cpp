// Web server throughput compared with a baseline server, the same with 200 blocked requests, and
// the memory of 1,000 idle connections, all with the shipped limits. Needs wrk.
#include <arpa/inet.h>
#include <fmt/format.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <chrono>
#include <string>
#include <thread>
#include <vector>

#include "bare_server.h"
#include "base/descriptor.h"
#include "base/file.h"
#include "base/process.h"
#include "base/text.h"
#include "base/thread.h"
#include "model/accounts.h"
#include "net/http_server.h"
#include "storage/create_storage.h"
#include "support/memory_usage.h"
#include "web/router.h"
#include "web/server.h"

namespace {

using namespace qv;
using namespace std::chrono_literals;

struct Load {
    double per_second = 0;
    std::string latency;  // "50% 0.9ms, 99% 4.1ms"
};

Load load(std::uint16_t port, const std::string& path, const std::string& token) {
    const ProcessResult run = run_process({"wrk", "-t4", "-c64", "-d5s", "--latency", "-H",
                                           "Authorization: Bearer " + token,
                                           fmt::format("http://127.0.0.1:{}{}", port, path)});
    Load result;
    for (const std::string_view line : lines(run.output)) {
        const auto parts = words(line);
        if (parts.size() != 2) continue;
        if (parts[0] == "Requests/sec:") result.per_second = std::stod(std::string(parts[1]));
        if (parts[0] == "50%") result.latency = fmt::format("50% {}", parts[1]);
        if (parts[0] == "99%") result.latency += fmt::format(", 99% {}", parts[1]);
    }
    if (result.per_second == 0 || run.output.find("Non-2xx") != std::string::npos) {
        throw Error("wrk measured nothing: {}{}", run.output, run.errors);
    }
    return result;
}

// Sends the request on a connection of its own, which stays open.
Descriptor send_request(std::uint16_t port, const std::string& request) {
    Descriptor socket(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(port);
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    if (connect(socket.get(), reinterpret_cast<const sockaddr*>(&address), sizeof(address)) != 0 ||
        send(socket.get(), request.data(), request.size(), 0) < 0) {
        throw Error("cannot connect: {}", system_error_text(errno));
    }
    return socket;
}

std::vector<Descriptor> ask_often(std::size_t times, std::uint16_t port,
                                  const std::string& request) {
    std::vector<Descriptor> connections;
    while (connections.size() < times) connections.push_back(send_request(port, request));
    std::this_thread::sleep_for(1s);
    return connections;
}

// Throws unless the connection was answered with that status and is still open.
void require_open(const Descriptor& connection, int status) {
    std::string received;
    std::array<char, 1024> buffer{};
    ssize_t size = 0;
    while ((size = recv(connection.get(), buffer.data(), buffer.size(), MSG_DONTWAIT)) > 0) {
        received.append(buffer.data(), static_cast<std::size_t>(size));
    }
    if (size == 0 || errno != EAGAIN) throw Error("the server closed an idle connection");
    if (!received.starts_with(fmt::format("HTTP/1.1 {} ", status))) {
        throw Error("expected status {} on an idle connection: {}", status, received);
    }
}

// On a listener of its own, since these connections alone are close to its limit.
void measure_idle_connections(const web::Router& router, const web::Tokens& tokens) {
    constexpr std::size_t count = 500;  // of each kind
    const net::HttpServer server(
        web::listener_options("127.0.0.1:0"),
        [&](const net::Request& request) { return router.handle(request); });
    const double before = test::resident_megabytes();
    std::vector<Descriptor> feeds;
    for (AdminUser user; feeds.size() < count;) {
        if (feeds.size() % web::LiveFeed::connections_per_account == 0) ++user.id;
        feeds.push_back(send_request(
            server.port(),
            fmt::format("GET /ws?token={} HTTP/1.1\r\nHost: localhost\r\nConnection: upgrade\r\n"
                        "Upgrade: websocket\r\nSec-WebSocket-Version: 13\r\n"
                        "Sec-WebSocket-Key: cXVvcnZhbmUtdGVzdC1rZQ==\r\n\r\n",
                        tokens.issue(user))));
    }
    const auto idle =
        ask_often(count, server.port(), "GET /api/v1/none HTTP/1.1\r\nHost: localhost\r\n\r\n");
    const double megabytes = test::resident_megabytes() - before;

    for (const Descriptor& connection : feeds) require_open(connection, 101);
    for (const Descriptor& connection : idle) require_open(connection, 404);
    fmt::print("{} idle connections, half of them live feeds: {:.1f} MB\n", 2 * count, megabytes);
}

void run() {
    const auto store = create_storage("sqlite://:memory:");
    web::LiveFeed feed(nullptr);
    const web::AppState app{.config = {},
                            .config_path = {},
                            .storage = *store,
                            .bot_context = nullptr,
                            .tokens = web::Tokens("benchmark"),
                            .live_feed = feed,
                            .dummy_password_hash = {}};
    const web::Router router(app);
    const net::HttpServer server(web::listener_options("127.0.0.1:0"),
                                 [&](const net::Request& request) {
                                     if (request.path == "/wait") sleep_for(30s, request.stop);
                                     return router.handle(request);
                                 });
    AdminUser admin;
    admin.role = "admin";
    const std::string token = app.tokens.issue(admin);
    const std::string commands = "/api/v1/commands";

    const net::Request request{
        .method = "GET", .path = commands, .headers = {{"Authorization", "Bearer " + token}}};
    const std::string body(router.handle(request).static_body);
    const std::uint16_t bare = bench::start_bare_server(body, 4);
    fmt::print("A response of {} bytes, 64 connections\n", body.size());
    for (int round = 0; round < 2; ++round) {
        const Load most = load(bare, "/", token);
        const Load ours = load(server.port(), commands, token);
        fmt::print("  bare server {:.0f}/s ({}), {} {:.0f}/s ({}): {:.0f} %\n", most.per_second,
                   most.latency, commands, ours.per_second, ours.latency,
                   100 * ours.per_second / most.per_second);
    }

    {
        const auto waiting =
            ask_often(200, server.port(), "GET /wait HTTP/1.1\r\nHost: localhost\r\n\r\n");
        const Load ours = load(server.port(), commands, token);
        fmt::print("While 200 requests wait: {:.0f}/s ({})\n", ours.per_second, ours.latency);
    }

    measure_idle_connections(router, app.tokens);
}

}  // namespace

int main() try {
    run();
    return 0;
} catch (const std::exception& error) {
    fmt::print(stderr, "web: {}\n", error.what());
    return 1;
}
