#include <gmock/gmock.h>

#include <atomic>
#include <future>
#include <string>
#include <vector>

#include "base/log.h"
#include "base/process.h"
#include "base/thread.h"
#include "net/http_server.h"
#include "support/certificates.h"
#include "support/eventually.h"

// curl and openssl as HTTP/2 clients of the TLS listener.
namespace qv::net {
namespace {

using testing::HasSubstr;

const std::string preface = "PRI * HTTP/2.0\r\n\r\nSM\r\n\r\n";

std::string frame(char type, char flags, char stream_id, const std::string& payload = {}) {
    const auto high = static_cast<char>(payload.size() >> 8);
    const auto low = static_cast<char>(payload.size());
    return std::string{0, high, low, type, flags, 0, 0, 0, stream_id} + payload;
}

class Http2 : public testing::Test {
protected:
    Response handle(const Request& request) {
        if (request.path == "/meet") {
            ++arrived;
            return Response::text(200,
                                  test::eventually([&] { return arrived == 2; }) ? "met" : "alone");
        }
        if (request.path == "/wait") sleep_for(std::chrono::hours(1), request.stop);
        if (request.path == "/echo") return Response::text(200, request.body);
        Response response =
            Response::text(201, fmt::format("{} {} {} {} {} {}", request.method, request.query,
                                            request.header("X-Key"), request.peer_address,
                                            request.certificate.size(), request.body_too_large));
        response.headers.push_back({"X-Extra", "1"});
        return response;
    }

    std::string curl(const std::string& path, std::vector<std::string> arguments,
                     std::string input = {}) const {
        arguments.insert(arguments.begin(),
                         {"curl", "-sS", "--noproxy", "*", "--http2-prior-knowledge", "--cacert",
                          certificates.ca(), "--cert", client.certificate, "--key", client.key,
                          fmt::format("https://localhost:{}{}", server.port(), path)});
        const ProcessResult result = run_process(arguments, {.input = std::move(input)});
        EXPECT_EQ(result.status, 0) << result.errors;
        return result.output;
    }

    // Sends the bytes and returns all that the server sends until it closes the connection.
    std::string exchange(const std::string& bytes) const {
        return run_process({"openssl", "s_client", "-quiet", "-cert", client.certificate, "-key",
                            client.key, "-connect", fmt::format("127.0.0.1:{}", server.port())},
                           {.input = bytes})
            .output;
    }

    test::Certificates certificates;
    test::Certificates::Pair master = certificates.issue("master");
    test::Certificates::Pair client = certificates.issue("bot");
    std::atomic<int> arrived = 0;
    HttpServer server{{.name = "test",
                       .address = "127.0.0.1:0",
                       .tls = TlsFiles{master.certificate, master.key, certificates.ca()},
                       .body_limit = 500'000,
                       .buffer_limit = 600'000},
                      [this](const Request& request) { return handle(request); }};
};

TEST_F(Http2, passes_the_request_and_its_peer_to_the_handler) {
    const std::string response = curl("/a?b=c", {"-i", "-H", "X-Key: 5"});
    EXPECT_THAT(response, testing::StartsWith("HTTP/2 201"));
    EXPECT_THAT(response, HasSubstr("x-extra: 1\r\n\r\nGET b=c 5 127.0.0.1 95 false"));
    EXPECT_THAT(curl("/a", {"--head"}), testing::EndsWith("x-extra: 1\r\n\r\n"));
}

TEST_F(Http2, transfers_bodies_up_to_the_limit) {
    const std::string body(500'000, 'x');  // several flow-control windows
    EXPECT_TRUE(curl("/echo", {"--data-binary", "@-"}, body) == body);
    EXPECT_THAT(curl("/", {"--data-binary", "@-"}, body + "x"), testing::EndsWith(" true"));
}

TEST_F(Http2, serves_streams_concurrently) {
    constexpr char headers = 1, settings = 4, go_away = 7, end_stream_and_headers = 5;
    const std::string get_meet = "\x82\x87\x04\x05/meet\x01\x01x";  // HPACK
    const std::string output = exchange(preface + frame(settings, 0, 0) +
                                        frame(headers, end_stream_and_headers, 1, get_meet) +
                                        frame(headers, end_stream_and_headers, 3, get_meet) +
                                        frame(go_away, 0, 0, std::string(8, '\0')));
    for (const char stream_id : {1, 3})
        EXPECT_THAT(output, HasSubstr(frame(0, 1, stream_id, "met")));
}

TEST_F(Http2, closes_a_connection_whose_unfinished_bodies_exceed_the_buffer_limit) {
    constexpr char data = 0, headers = 1, settings = 4, end_headers = 4, end_stream_and_headers = 5;
    const log::Capture log;
    const std::string wait = "\x83\x87\x04\x05/wait\x01\x01x";  // HPACK
    // The handler of the first stream keeps the idle timeout from closing the connection.
    std::string bytes =
        preface + frame(settings, 0, 0) + frame(headers, end_stream_and_headers, 1, wait);
    for (char stream_id = 3; stream_id < 50; stream_id += 2) {
        bytes += frame(headers, end_headers, stream_id, wait);
        for (int i = 0; i < 2; ++i) bytes += frame(data, 0, stream_id, std::string(15'000, 'x'));
    }
    auto closed = std::async(std::launch::async, [&] { exchange(bytes); });
    EXPECT_EQ(closed.wait_for(std::chrono::seconds(30)), std::future_status::ready);
    EXPECT_EQ(log.text(), "");  // no protocol error
    EXPECT_EQ(curl("/echo", {"--data-binary", "@-"}, "next"), "next");
}

TEST_F(Http2, logs_and_closes_a_connection_with_a_broken_preface) {
    const log::Capture log;
    exchange("PRI * HTTP/2.0\r\n\r\nXX\r\n\r\n");
    EXPECT_THAT(log.text(), HasSubstr("Connection error peer=127.0.0.1:"));
}

}  // namespace
}  // namespace qv::net
