#include <gtest/gtest.h>

#include <filesystem>
#include <random>
#include <thread>
#include <vector>

#include "base/error.h"
#include "net/http_server.h"
#include "net/reading.h"
#include "support/raw_client.h"

namespace qv::net {
namespace {

using namespace std::chrono_literals;

std::size_t open_descriptors() {
    const std::filesystem::directory_iterator all("/proc/self/fd");
    return static_cast<std::size_t>(std::distance(begin(all), end(all)));
}

// Sends mutated requests in fragments, and often disconnects without reading the response.
class Fuzzer {
public:
    Fuzzer(std::uint16_t port, unsigned seed) : port_(port), random_(seed) {}

    void visit() {
        static const std::vector<std::string> requests = {
            "GET /ws HTTP/1.1\r\nHost: x\r\nConnection: upgrade\r\nUpgrade: websocket\r\n"
            "Sec-WebSocket-Version: 13\r\nSec-WebSocket-Key: cXVvcnZhbmUtdGVzdC1rZQ==\r\n\r\n"
            "\x81\x85\x01\x02\x03\x04hello\x89\x80\x01\x02\x03\x04",
            "POST /a HTTP/1.1\r\nHost: x\r\nContent-Type: application/json\r\nContent-Length: "
            "13\r\n"
            "\r\n{\"a\": [1, 2]}",
            "POST /a HTTP/1.1\r\nTransfer-Encoding: chunked\r\nContent-Type: "
            "application/json\r\n\r\n"
            "5\r\n{\"a\":\r\n3\r\n 1}\r\n0\r\n\r\n",
            "POST /a HTTP/1.1\r\nExpect: 100-continue\r\nContent-Length: 300000\r\n\r\n" +
                std::string(300'000, 'x'),
            "GET /?" + std::string(15'000, 'q') + " HTTP/1.1\r\n\r\n",
        };
        std::string text = requests[below(requests.size())];
        for (std::size_t left = below(4); left > 0 && !text.empty(); --left) change(text);

        test::RawClient client(port_);
        while (!text.empty()) {
            const std::size_t piece = std::min(text.size(), 1 + below(4) * below(20'000));
            if (!client.send(text.substr(0, piece))) return;
            text.erase(0, piece);
            if (below(8) == 0) std::this_thread::sleep_for(2ms);
        }
        if (below(2) == 0) client.read_to("\r\n\r\n", std::chrono::milliseconds(below(30)));
    }

private:
    std::size_t below(std::size_t limit) { return random_() % limit; }

    void change(std::string& text) {
        const std::size_t at = below(std::min<std::size_t>(text.size(), 250));
        switch (below(4)) {
            case 0:
                text[at] = static_cast<char>(below(256));
                break;
            case 1:
                text.erase(at, 1 + below(10));
                break;
            case 2:
                text.insert(at, text.substr(0, below(200)));
                break;
            default:
                text.resize(at + 1);
        }
    }

    std::uint16_t port_;
    std::mt19937 random_;
};

TEST(HttpServer, survives_fuzzed_requests_without_leaking_descriptors) {
    HttpServer server({.name = "test",
                       .address = "127.0.0.1:0",
                       .body_limit = 100'000,
                       .idle = 1s,
                       .transfer = 1s},
                      [](const Request& request) -> Response {
                          if (request.path == "/ws") {
                              Response response;
                              response.websocket = [](const std::shared_ptr<WebSocket>& socket) {
                                  socket->send(std::make_shared<std::string>("hello"));
                              };
                              return response;
                          }
                          try {
                              return Response::text(200, read_body<Json>(request).dump());
                          } catch (const RequestError& refusal) {
                              return Response::text(refusal.status, refusal.what());
                          }
                      });
    const std::size_t before = open_descriptors();
    {
        // With --gtest_shuffle each run uses different seeds.
        const unsigned first =
            8U * static_cast<unsigned>(testing::UnitTest::GetInstance()->random_seed());
        std::vector<std::jthread> fuzzers;
        for (unsigned seed = first; seed < first + 8; ++seed) {
            fuzzers.emplace_back([&, seed] {
                Fuzzer fuzzer(server.port(), seed);
                for (int i = 0; i < 300; ++i) fuzzer.visit();
            });
        }
    }
    test::RawClient client(server.port());
    client.send("GET / HTTP/1.1\r\n\r\n");
    EXPECT_EQ(client.read_to("application/json`"),
              "HTTP/1.1 415 Unsupported Media Type\r\nContent-Type: text/plain; charset=utf-8\r\n"
              "Content-Length: 54\r\n\r\nExpected request with `Content-Type: application/json`");
    client = test::RawClient(server.port());
    const auto deadline = std::chrono::steady_clock::now() + 10s;
    const std::size_t allowed = before + 2;  // both ends of the last connection
    std::size_t open = open_descriptors();
    while (open > allowed && std::chrono::steady_clock::now() < deadline) {
        std::this_thread::sleep_for(100ms);
        open = open_descriptors();
    }
    EXPECT_LE(open, allowed);
}

}  // namespace
}  // namespace qv::net
