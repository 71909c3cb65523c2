#include "rcon/rcon_client.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdlib>
#include <thread>

#include "base/error.h"
#include "base/log.h"
#include "base/text.h"
#include "support/game_server.h"
#include "support/hosts_file.h"

namespace qv {
namespace {

using namespace std::chrono_literals;
using testing::AnyOf;
using testing::HasSubstr;

TEST(RconRequest, has_the_exact_wire_format) {
    const RconClient rcon(resolve_host_port("127.0.0.1", 1), "p\"");
    EXPECT_EQ(rcon.build_rcon_packet("status"), "\xff\xff\xff\xffrcon \"p\"\" status\n");
}

TEST(RconRequest, truncates_chat_because_the_server_copies_it_unchecked) {
    const RconClient rcon(resolve_host_port("127.0.0.1", 1), "p");
    const std::string frame = rcon.build_rcon_packet("");
    const std::string text(1000, 'x');
    struct Case {
        std::string command;
        std::size_t sent_bytes;
    };
    for (const Case& c : {Case{"say " + text, 300},
                          {"tell 3 " + text, 300},
                          {" SAY " + text, 300},
                          {"say hello", 9},
                          {"set sayings " + text, 1012}}) {
        EXPECT_EQ(rcon.build_rcon_packet(c.command).size() - frame.size(), c.sent_bytes)
            << c.command;
    }
}

TEST(RconReplies, is_reassembled_before_decoding) {
    test::GameServer server;
    server.set_cvar("motd", "Grüße, señor");
    server.split_replies(1);  // splits every multi-byte character
    const RconClient rcon(server.address(), server.password());
    const RconReply reply = rcon.send("motd");
    EXPECT_TRUE(reply.answered);
    EXPECT_THAT(reply.text, HasSubstr("Grüße, señor^7"));
}

TEST(RconReplies, without_text_counts_as_answered) {
    test::GameServer server;
    const RconClient rcon(server.address(), server.password(), {.reply_window = 50ms});
    server.send_empty_replies();
    EXPECT_TRUE(rcon.send("status").answered);
    EXPECT_EQ(rcon.send("status").text, "");
    server.ignore();
    EXPECT_FALSE(rcon.send("status").answered);
}

TEST(RconReplies, is_truncated_when_it_never_ends) {
    for (const bool without_text : {true, false}) {
        test::GameServer server;
        server.send_empty_replies(without_text);
        server.repeat_reply_forever();
        const RconClient rcon(server.address(), server.password(), {.reply_window = 50ms});
        const RconReply reply = rcon.send("status");
        EXPECT_TRUE(reply.answered);
        EXPECT_LT(reply.text.size(), 2'000'000u);
    }
}

TEST(RconReplies, reaches_its_own_caller) {
    test::GameServer server;
    const RconClient rcon(server.address(), server.password(), {.reply_window = 100ms});
    std::vector<std::jthread> askers;
    for (int i = 0; i < 10; ++i) {
        const std::string name = "variable_" + std::to_string(i);
        server.set_cvar(name, std::to_string(i));
        askers.emplace_back([&rcon, name] {
            EXPECT_THAT(rcon.send(name).text, HasSubstr("\"" + name + "\" is:"));
        });
    }
}

TEST(RconPacing, gets_the_commands_of_all_threads_and_copies_past_the_flood_limit) {
    test::GameServer server;
    const auto send_from_threads = [](const RconClient& rcon) {
        std::vector<std::jthread> senders;
        for (int i = 0; i < 8; ++i) senders.emplace_back([rcon] { rcon.execute("say hi"); });
    };
    send_from_threads({server.address(), server.password(), RconTiming{.silence_timeout = 30s}});
    EXPECT_EQ(server.commands().size(), 8u);
    EXPECT_EQ(server.flood_drops(), 0);

    send_from_threads({server.address(), server.password(), RconTiming{.command_interval = 0ms}});
    EXPECT_GT(server.flood_drops(), 0) << "without pacing";
}

TEST(RconRetry, repeats_only_queries_and_set_and_only_once) {
    test::GameServer server;
    server.lift_flood_limit();
    server.ignore();
    const RconClient rcon(server.address(), server.password(),
                          RconTiming{.silence_timeout = 10ms, .command_interval = 0ms});
    for (const char* command : {"status", "set a 1", "say hi", "map ut4_casa", "settings"}) {
        EXPECT_FALSE(rcon.send(command).answered);
    }
    rcon.query("g_gear");
    rcon.send("last");
    ASSERT_TRUE(server.wait_for("last"));
    EXPECT_THAT(server.commands(),
                testing::ElementsAre("status", "status", "set a 1", "set a 1", "say hi",
                                     "map ut4_casa", "settings", "g_gear", "g_gear", "last"));
}

// A kick whose reply was lost has removed the player.
TEST(RconRetry, takes_a_command_that_is_no_longer_possible_for_answered) {
    test::GameServer server;
    server.ignore();
    const auto is_first_attempt = [&] { return server.commands().empty(); };
    EXPECT_EQ(server.unpaced_client().execute("clientkick 3", {.precondition = is_first_attempt},
                                              Retry::once),
              Delivery::answered);
    EXPECT_EQ(server.commands().size(), 1u);
}

TEST(RconPassword, when_rejected_fails_every_command_and_is_logged_once) {
    for (const char* password : {"other", ""}) {
        const log::Capture log;
        test::GameServer server({.password = password});
        const RconClient rcon(server.address(), "wrong",
                              RconTiming{.reply_window = 10ms, .silence_timeout = 1s});
        EXPECT_THROW(rcon.send("status"), RconPasswordError);
        // Sent within 600 ms of the first, so the server ignores it.
        EXPECT_THROW(rcon.execute("say hi"), RconPasswordError);
        EXPECT_EQ(lines(log.text()).size(), 1u) << log.text();
        EXPECT_THAT(log.text(), HasSubstr("rcon_password"));
    }
}

TEST(RconPassword, is_not_rejected_by_a_reply_that_only_contains_the_text) {
    test::GameServer server;
    server.join(1, {.name = "Bad rconpassword."});
    EXPECT_NO_THROW(server.unpaced_client().send("status"));
}

TEST(RconPassword, that_the_server_cannot_receive_gets_a_warning) {
    const auto warning = [](const char* password) {
        const log::Capture log;
        const RconClient rcon(resolve_host_port("127.0.0.1", 1), password);
        return log.text();
    };
    for (const char* password : {"two words", "tab\t", "line\n", "100%", "café"}) {
        EXPECT_THAT(warning(password), HasSubstr("will never accept it")) << password;
    }
    EXPECT_EQ(warning("s3cret!$;~"), "");
}

TEST(RconLog, never_shows_a_password) {
    setenv("QV_LOG", "debug", 1);
    log::start();
    const log::Capture lines;
    test::GameServer server;
    server.ignore();
    const RconClient rcon = server.unpaced_client();
    rcon.send("set g_Password \"hunter2\"");
    rcon.send("sv_privatePassword hunter2");
    rcon.send("say hi");
    unsetenv("QV_LOG");
    log::start();
    EXPECT_THAT(lines.text(), HasSubstr("command=\"set g_Password ********\""));
    EXPECT_THAT(lines.text(), HasSubstr("command=\"say hi\""));
    EXPECT_THAT(lines.text(), testing::Not(HasSubstr("hunter2")));
}

TEST(RconFailure, reports_the_system_error) {
    std::uint16_t closed_port = 0;
    {
        test::GameServer server;
        closed_port = server.port();
    }
    const auto message_from = [&](const char* host) -> std::string {
        try {
            RconClient(resolve_host_port(host, closed_port), "x").send("status");
        } catch (const Error& error) {
            return error.what();
        }
        return "no failure";
    };
    EXPECT_THAT(message_from("127.0.0.1"), HasSubstr("refused"));
    // A machine without IPv6 has no such address.
    EXPECT_THAT(message_from("::1"), AnyOf(HasSubstr("refused"), HasSubstr("assign")));
}

TEST(Address, is_read_from_literals_and_names) {
    EXPECT_EQ(resolve_host_port("127.0.0.1", 27960).text(), "127.0.0.1:27960");
    EXPECT_EQ(resolve_host_port("::1", 27960).text(), "[::1]:27960");
    EXPECT_EQ(resolve_host_port("[::1]", 27960).text(), "[::1]:27960");
    EXPECT_THAT(resolve_host_port("localhost", 1).text(), testing::EndsWith(":1"));
    try {
        resolve_host_port("no such host", 27960);
        FAIL() << "a host name has no blanks";
    } catch (const Error& error) {
        EXPECT_THAT(error.what(), HasSubstr("Failed to resolve address 'no such host:27960': "));
    }
}

TEST(Address, of_a_name_is_the_one_that_the_game_answers_from) {
    const test::HostsFile hosts("::1 both\n127.0.0.1 both\n::1 ipv6\n127.0.1.1 debian\n");
    if (!hosts.is_in_use()) GTEST_SKIP() << "needs root";
    EXPECT_EQ(resolve_host_port("both", 1).text(), "127.0.0.1:1");
    EXPECT_EQ(resolve_host_port("ipv6", 1).text(), "[::1]:1");
    EXPECT_EQ(resolve_host_port("debian", 1).text(), "127.0.0.1:1");
}

}  // namespace
}  // namespace qv
