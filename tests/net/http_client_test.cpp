#include "net/http_client.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <thread>

#include "base/thread.h"
#include "net/http_server.h"

namespace qv::net {
namespace {

using namespace std::chrono_literals;

class Client : public testing::Test {
protected:
    static Response answer(const Request& request) {
        if (request.path == "/wait") sleep_for(20s, request.stop);
        if (request.path == "/long") return Response::text(200, std::string(1000, 'x'));
        if (request.path == "/missing") return Response::text(404, "no");
        if (request.path == "/moved") {
            Response response = Response::text(302, "");
            response.headers.push_back({"Location", "/there"});
            return response;
        }
        return Response::text(200, fmt::format("{} {} {} {} {}", request.method, request.path,
                                               request.header("content-type"),
                                               request.header("x-key"), request.body));
    }

    std::string url(const std::string& path) const {
        return fmt::format("http://127.0.0.1:{}{}", server.port(), path);
    }

    HttpServer server{{.name = "test", .address = "127.0.0.1:0"}, answer};
};

TEST_F(Client, HandsBackEveryAnswer) {
    const HttpClient client({.headers = {"X-Key: 5"}});
    EXPECT_EQ(client.get(url("/a?b")).body, "GET /a  5 ");
    EXPECT_EQ(client.post(url("/a"), "{}").body, "POST /a application/json 5 {}");
    EXPECT_EQ(client.post(url("/a"), "", "text/plain").body, "POST /a text/plain 5 ");
    const HttpResponse missing = client.get(url("/missing"));
    EXPECT_EQ(missing.status, 404);
    EXPECT_FALSE(missing.ok());
}

TEST_F(Client, FollowsOnlyAsManyRedirectsAsAllowed) {
    EXPECT_EQ(HttpClient().get(url("/moved")).status, 302);
    EXPECT_EQ(HttpClient({.redirects = 1}).get(url("/moved")).body, "GET /there   ");
}

TEST_F(Client, ThrowsWhenNoWholeAnswerComes) {
    EXPECT_THROW(HttpClient({.timeout = 100ms}).get(url("/wait")), HttpError);
    EXPECT_THROW(HttpClient({.size_limit = 999}).get(url("/long")), HttpError);
    EXPECT_EQ(HttpClient({.size_limit = 1000}).get(url("/long")).body.size(), 1000U);
    EXPECT_THROW(HttpClient().get("http://127.0.0.1:1/"), HttpError);
    EXPECT_THROW(HttpClient().get("file:///etc/passwd"), HttpError);
}

TEST_F(Client, StopsWaitingWhenAsked) {
    std::stop_source stop;
    const std::jthread stopper([&] {
        std::this_thread::sleep_for(50ms);
        stop.request_stop();
    });
    const auto start = std::chrono::steady_clock::now();
    EXPECT_THROW(HttpClient().get(url("/wait"), stop.get_token()), HttpError);
    EXPECT_LT(std::chrono::steady_clock::now() - start, 5s);
}

TEST(UrlEncode, LeavesOnlyPlainLetters) {
    EXPECT_EQ(url_encode("Ünï c/d?e=f&g~1"), "%C3%9Cn%C3%AF%20c%2Fd%3Fe%3Df%26g~1");
}

}  // namespace
}  // namespace qv::net
