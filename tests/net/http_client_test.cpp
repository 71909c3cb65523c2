#include "net/http_client.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <thread>

#include "base/thread.h"
#include "net/http_server.h"
#include "support/environment.h"

namespace qv::net {
namespace {

using namespace std::chrono_literals;

class Client : public testing::Test {
protected:
    static Response answer(const Request& request) {
        if (request.path == "/wait") sleep_for(20s, request.stop);
        if (request.path == "/long") return Response::text(200, std::string(1000, 'x'));
        if (request.path == "/missing") return Response::text(404, "no");
        if (request.path == "/large") return Response::text(200, std::string(1'000'000, 'x'));
        if (request.path == "/empty") return Response::text(200, "");
        if (request.path == "/agent")
            return Response::text(200, std::string(request.header("user-agent")));
        if (request.path == "/moved") {
            Response response = Response::text(302, "see there");
            response.headers.push_back(
                {"Location", request.query.empty() ? "/there" : request.query});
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

TEST_F(Client, returns_responses_of_any_status) {
    const HttpClient client({.headers = {"X-Key: 5"}});
    EXPECT_EQ(client.get(url("/a?b")).body, "GET /a  5 ");
    EXPECT_EQ(client.post(url("/a"), "{}").body, "POST /a application/json 5 {}");
    EXPECT_EQ(client.post(url("/a"), "", "text/plain").body, "POST /a text/plain 5 ");
    const HttpResponse missing = client.get(url("/missing"));
    EXPECT_EQ(missing.status, 404);
    EXPECT_FALSE(missing.ok());
}

TEST_F(Client, follows_only_as_many_redirects_as_allowed) {
    EXPECT_EQ(HttpClient().get(url("/moved")).status, 302);
    EXPECT_EQ(HttpClient({.redirects = 1}).get(url("/moved")).body, "GET /there   ");
}

TEST_F(Client, throws_without_a_complete_response) {
    EXPECT_THROW(HttpClient({.timeout = 100ms}).get(url("/wait")), HttpError);
    EXPECT_THROW(HttpClient({.size_limit = 999}).get(url("/long")), HttpError);
    EXPECT_EQ(HttpClient({.size_limit = 1000}).get(url("/long")).body.size(), 1000U);
    EXPECT_THROW(HttpClient().get("http://127.0.0.1:1/"), HttpError);
    EXPECT_THROW(HttpClient().get("file:///etc/passwd"), HttpError);
}

TEST_F(Client, stops_waiting_when_asked) {
    std::stop_source stop;
    const std::jthread stopper([&] {
        std::this_thread::sleep_for(50ms);
        stop.request_stop();
    });
    const auto start = std::chrono::steady_clock::now();
    EXPECT_THROW(HttpClient().get(url("/wait"), stop.get_token()), HttpError);
    EXPECT_LT(std::chrono::steady_clock::now() - start, 5s);
}

TEST_F(Client, head_returns_headers_without_a_body) {
    const HttpResponse response = HttpClient().head(url("/long"));
    EXPECT_EQ(response.content_length(), 1000U);
    EXPECT_THAT(response.header("content-type"), testing::StartsWith("text/plain"));
    EXPECT_EQ(response.body, "");
}

TEST_F(Client, applies_user_agent_and_per_call_timeout) {
    const HttpClient client({.user_agent = "agent/1"});
    EXPECT_THROW(client.get(url("/wait"), {}, 50ms), HttpError);
    EXPECT_EQ(client.get(url("/agent")).body, "agent/1");
}

TEST_F(Client, uses_no_proxy_for_this_machine_and_the_listed_hosts) {
    const test::ScopedEnvironment proxy("http_proxy", "http://127.0.0.1:1");
    const test::ScopedEnvironment own_exceptions("NO_PROXY", "");
    // 0.0.0.0 reaches this machine too, but is not a loopback address.
    const std::tuple<std::string, std::string, bool> cases[] = {{"", "127.0.0.1", true},
                                                                {"", "localhost", true},
                                                                {"", "0.0.0.0", false},
                                                                {"*", "0.0.0.0", true},
                                                                {"a.test,0.0.0.0", "0.0.0.0", true},
                                                                {"*", "127.0.0.1", true},
                                                                {"a.test", "127.0.0.1", true}};
    for (const auto& [listed, host, is_direct] : cases) {
        const test::ScopedEnvironment exceptions("no_proxy", listed);
        const std::string address = fmt::format("http://{}:{}/", host, server.port());
        const auto get = [&] { return HttpClient().get(address).ok(); };
        if (is_direct) {
            EXPECT_TRUE(get()) << listed << " " << host;
        } else {
            EXPECT_THROW(get(), HttpError) << listed << " " << host;
        }
    }
}

class Download : public Client {
protected:
    HttpResponse download(const std::string& path, const DownloadOptions& options = {}) {
        return HttpClient({.redirects = 2})
            .download(url(path), [&](std::string_view chunk) { received += chunk; }, options);
    }

    std::string received;
};

TEST_F(Download, reports_the_response_before_the_first_chunk) {
    std::vector<std::optional<std::uint64_t>> lengths;
    std::uint64_t progress = 0;
    const DownloadOptions options{
        .on_response =
            [&](const HttpResponse& response) {
                EXPECT_EQ(received, "");
                lengths.push_back(response.content_length());
            },
        .on_progress = [&](std::uint64_t bytes, auto) { progress = bytes; },
        .size_limit = 1'000'000};
    EXPECT_TRUE(download("/empty", options).ok());
    EXPECT_TRUE(download("/large", options).ok());
    EXPECT_THAT(lengths, testing::ElementsAre(0U, 1'000'000U));
    EXPECT_EQ(received.size(), 1'000'000U);
    EXPECT_EQ(progress, 1'000'000U);
}

TEST_F(Download, delivers_nothing_of_a_rejected_response) {
    EXPECT_EQ(download("/missing").status_text(), "404 Not Found");
    EXPECT_THROW(download("/long", {.size_limit = 999}), ResponseTooLarge);
    EXPECT_THROW(download("/long", {.on_response = [](auto&) { throw std::range_error("no"); }}),
                 std::range_error);
    EXPECT_THROW(download("/wait", {.stall_timeout = 1s}), HttpError);
    EXPECT_EQ(received, "");
}

TEST_F(Download, checks_every_redirect_target) {
    std::vector<std::string> targets;
    download("/moved?/moved", {.on_redirect = [&](auto& target) { targets.push_back(target); }});
    EXPECT_THAT(targets, testing::ElementsAre(url("/moved"), url("/there")));
    EXPECT_EQ(received, "GET /there   ");

    EXPECT_THROW(download("/moved", {.on_redirect = [](auto&) { throw std::range_error("no"); }}),
                 std::range_error);
    EXPECT_THROW(download("/moved?/moved?/moved"), HttpError);
    EXPECT_THROW(download("/moved?file:///etc/passwd"), HttpError);
    EXPECT_EQ(received, "GET /there   ");
}

TEST(ParseUrl, splits_an_absolute_url) {
    const Url url = parse_url("HTTPS://user@Maps.Example.org/a%20b.pk3?x=1#top");
    EXPECT_EQ(std::tie(url.scheme, url.host, url.port, url.path, url.query),
              std::make_tuple("https", "maps.example.org", 443, "/a%20b.pk3", "x=1"));
    EXPECT_EQ(parse_url("wss://[::1]:9443").port, 9443);
    EXPECT_TRUE(parse_url("http://[::1]/").is_loopback());
    EXPECT_FALSE(parse_url("http://localhost@example.org/").is_loopback());
    for (const char* text : {"", "example.org/a", "https://", "http://a:99999/", "http://a b/"}) {
        EXPECT_THROW(parse_url(text), Error) << text;
    }
}

TEST(UrlEncode, keeps_only_unreserved_characters) {
    EXPECT_EQ(url_encode("Ünï c/d?e=f&g~1"), "%C3%9Cn%C3%AF%20c%2Fd%3Fe%3Df%26g~1");
}

}  // namespace
}  // namespace qv::net
