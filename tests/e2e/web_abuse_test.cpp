#include <fmt/format.h>
#include <gmock/gmock.h>

#include <atomic>
#include <chrono>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "base/file.h"
#include "base/text.h"
#include "support/eventually.h"
#include "support/game_server.h"
#include "support/paths.h"
#include "support/program.h"
#include "support/raw_client.h"
#include "support/standalone_config.h"
#include "support/temp_dir.h"

// Attacks on the web listener of a standalone bot that need no account.
namespace qv {
namespace {

using namespace std::chrono_literals;
using test::RawClient;

#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
constexpr bool is_sanitized = true;
#else
constexpr bool is_sanitized = false;
#endif

constexpr std::string_view attacker = "127.0.0.66";
constexpr std::size_t large = 2'000'000;

std::string post_head(std::string_view path, std::size_t body_size) {
    return fmt::format(
        "POST /api/v1{} HTTP/1.1\r\nContent-Type: application/json\r\n"
        "Content-Length: {}\r\n\r\n",
        path, body_size);
}

std::string login_head(std::size_t body_size) {
    return post_head("/auth/login", body_size);
}

// The number that follows the label.
template <class Number>
Number number_after(std::string_view text, std::string_view label) {
    return parse_number<Number>(words(text.substr(text.find(label) + label.size())).at(0)).value();
}

class WebAbuse : public testing::Test {
protected:
    void SetUp() override {
        const std::string config = directory_ / "bot.toml";
        const std::string database = "sqlite://" + (directory_ / "bot.db").string();
        replace_file(config, test::standalone_config(game_, database) +
                                 "[web]\nenabled = true\nbind_address = '127.0.0.1'\nport = 0\n"
                                 "admin_password = 'correct'\n");
        bot_ = std::make_unique<test::Program>(
            std::vector<std::string>{"/bin/sh", "-c", R"(ulimit -n 512 && exec "$@")", "sh",
                                     test::quorvane_executable(), config});
        ASSERT_TRUE(bot_->wait_for("Log tailer active", 60s)) << bot_->output();
        ASSERT_TRUE(bot_->wait_for("Web interface started", 60s)) << bot_->output();
        const std::string log = bot_->output();
        port_ = number_after<std::uint16_t>(log.substr(log.find("Web interface started")), "port=");
    }

    // The response's status line.
    std::string sign_in(std::string_view from, std::string_view name,
                        std::string_view password) const {
        const std::string body =
            fmt::format(R"({{"username": "{}", "password": "{}"}})", name, password);
        RawClient client(port_, from);
        client.send(login_head(body.size()) + body);
        return client.read_to("\r\n", 60s);
    }

    void expect_unaffected() {
        EXPECT_EQ(sign_in("127.0.0.1", "admin", "correct"), "HTTP/1.1 200 OK\r\n");
        game_.join(3, {.name = "Rico", .guid = "GUID1"});
        game_.say(3, "!leveltest");
        EXPECT_NE(game_.wait_for_any("tell 3 ^3Rico "), "");
        EXPECT_LT(bot_->output().size(), 1'000'000U);
        if (is_sanitized) return;  // a sanitizer's own memory dominates
        const std::string status = read_file(fmt::format("/proc/{}/status", bot_->pid()));
        EXPECT_LT(number_after<int>(status, "VmHWM:"), 150'000) << "peak memory in kB";
    }

    test::GameServer game_;
    test::TempDir directory_;
    std::unique_ptr<test::Program> bot_;
    std::uint16_t port_ = 0;
};

TEST_F(WebAbuse, sign_ins_with_huge_names) {
    const std::string name(large, '\x7f');  // each byte is escaped in the log
    {
        std::vector<std::jthread> attackers;
        for (int i = 0; i < 30; ++i) attackers.emplace_back([&] { sign_in(attacker, name, "x"); });
    }
    EXPECT_THAT(bot_->output(), testing::HasSubstr("Sign-in refused"));
    expect_unaffected();
}

TEST_F(WebAbuse, bodies_that_would_be_huge_as_a_json_tree) {
    std::string body = R"({"path": [0)";
    while (body.size() < large) body += R"(,{"":{}})";
    body += "]}";
    for (const auto path : {"/setup/browse", "/setup/analyze-cfg"}) {
        std::vector<RawClient> clients;
        for (int i = 0; i < 4; ++i) {
            clients.emplace_back(port_, attacker).send(post_head(path, body.size()) + body);
        }
        for (RawClient& client : clients) {
            EXPECT_EQ(client.read_to("\r\n", 60s), "HTTP/1.1 403 Forbidden\r\n");
        }
    }
    expect_unaffected();
}

TEST_F(WebAbuse, unfinished_uploads) {
    const std::string request = login_head(large) + std::string(large - 1, 'x');
    std::vector<RawClient> uploads;
    for (int i = 0; i < 200; ++i) uploads.emplace_back(port_, attacker).send(request);
    expect_unaffected();
}

TEST_F(WebAbuse, finished_uploads_on_open_connections) {
    const std::string request = login_head(large) + std::string(large, 'x');
    std::vector<RawClient> uploads;
    for (int i = 0; i < 100; ++i) {
        uploads.emplace_back(port_, attacker).send(request);
        ASSERT_EQ(uploads.back().read_to("\r\n"), "HTTP/1.1 400 Bad Request\r\n");
    }
    expect_unaffected();
}

TEST_F(WebAbuse, more_idle_connections_than_descriptors) {
    RawClient browser(port_);
    std::vector<RawClient> idle;
    for (int i = 0; i < 700; ++i) idle.emplace_back(port_, attacker);
    expect_unaffected();
    browser.send("GET /api/v1/auth/me HTTP/1.1\r\n\r\n");
    EXPECT_EQ(browser.read_to("\r\n"), "HTTP/1.1 401 Unauthorized\r\n");
}

TEST_F(WebAbuse, password_guessers) {
    std::atomic<bool> queue_is_full = false;
    std::vector<std::jthread> guessers;
    for (int i = 0; i < 24; ++i) {
        guessers.emplace_back([&](const std::stop_token& stop) {
            while (!stop.stop_requested()) {
                if (sign_in(attacker, "admin", "guess").starts_with("HTTP/1.1 429")) {
                    queue_is_full = true;
                    std::this_thread::sleep_for(20ms);
                }
            }
        });
    }
    EXPECT_TRUE(test::eventually([&] { return queue_is_full.load(); }));
    for (int i = 0; i < 4; ++i) {
        EXPECT_EQ(sign_in("127.0.0.1", "admin", "correct"), "HTTP/1.1 200 OK\r\n");
    }
    expect_unaffected();
    for (std::jthread& guesser : guessers) guesser.request_stop();
}

}  // namespace
}  // namespace qv
