// `demo path/to/quorvane` runs the bot against a simulated game server with scripted players. With
// `--by-hand` the players are controlled from standard input (see by_hand.h). `demo --game-only`
// runs only the game server and prints its address, for bots that are started separately.

#include <arpa/inet.h>
#include <fmt/format.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include <array>
#include <cstdio>
#include <exception>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

#include "base/descriptor.h"
#include "base/error.h"
#include "base/file.h"
#include "base/interrupt.h"
#include "base/pattern.h"
#include "base/process.h"
#include "base/random.h"
#include "base/thread.h"
#include "by_hand.h"
#include "core/log_follower.h"
#include "support/game_server.h"
#include "support/match.h"
#include "support/temp_dir.h"

namespace qv::demo {
namespace {

using namespace std::chrono_literals;

sockaddr_in loopback(std::uint16_t port) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(port);
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    return address;
}

bool call(int (*connect_or_bind)(int, const sockaddr*, socklen_t), int socket,
          sockaddr_in address) {
    return connect_or_bind(socket, reinterpret_cast<const sockaddr*>(&address), sizeof address) ==
           0;
}

// The web interface's default port, or a free one if that is in use.
std::uint16_t free_port() {
    for (const std::uint16_t port : {2727, 0}) {
        const Descriptor socket(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
        if (!call(::bind, socket.get(), loopback(port))) continue;
        sockaddr_in bound{};
        socklen_t size = sizeof bound;
        ::getsockname(socket.get(), reinterpret_cast<sockaddr*>(&bound), &size);
        return ntohs(bound.sin_port);
    }
    throw Error("no free port for the web interface");
}

bool answers(std::uint16_t port) {
    const Descriptor socket(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    return call(::connect, socket.get(), loopback(port));
}

std::string configuration(const test::GameServer& server, const test::TempDir& directory,
                          std::uint16_t web_port, std::string_view web_password) {
    return fmt::format(R"([quorvane]
bot_name = "Demo"
database = "sqlite://{}"
logfile = ""

[server]
public_ip = "127.0.0.1"
port = {}
rcon_password = "{}"
game_log = "{}"

[web]
enabled = true
bind_address = "127.0.0.1"
port = {}
admin_password = "{}"

[update]
enabled = false

[[plugins]]
name = "censor"
settings = {{ bad_words = ["shit"], max_warnings = 3 }}

[[plugins]]
name = "tk"
settings = {{ max_team_kills = 2 }}

[[plugins]]
name = "chatlogger"
settings = {{ log_dir = "{}" }}
)",
                       (directory / "demo.db").string(), server.port(), server.password(),
                       server.log_path().string(), web_port, web_password,
                       (directory / "chat").string());
}

constexpr int owner = 0;
constexpr std::array<std::string_view, 6> orders{
    "!list", "!warn 2 camping", "!slap 3", "!kick 4 mind your language", "!balance", "!status"};

// Plays a scripted match with an administrator among the players.
void play(test::GameServer& server, const std::stop_token& stop) {
    server.join(owner, {.name = "Owner", .team = Team::Red});
    sleep_for(3s, stop);
    server.say(owner, "!iamgod");
    test::Match match(server, 10);
    for (std::size_t turn = 1; sleep_for(400ms, stop); ++turn) {
        match.step();
        const auto first = server.player(owner);
        if (turn % 30 == 0 && first && first->name == "Owner") {
            server.say(owner, orders[turn / 30 % orders.size()]);
        }
    }
}

void show(std::string_view who, std::string_view what) {
    fmt::print("     {:<4} | {}\n", who, what);
    std::fflush(stdout);
}

// Prints the game log, without the most frequent events.
void show_game(const test::GameServer& server, const std::stop_token& stop) {
    const Pattern is_worth_showing("(Connect|Disconnect|say|sayteam|Kill|Flag|Callvote|InitGame):");
    LogTailer log(server.log_path(), 100ms);
    log.start();
    while (const auto line = log.next_line(stop)) {
        if (is_worth_showing.found_in(*line)) show("game", *line);
    }
}

// Prints the bot's RCON commands, without its periodic queries.
void show_commands(const test::GameServer& server, const std::stop_token& stop) {
    const Pattern is_question("^(status|players|serverinfo|dumpuser .*)$");
    std::size_t shown = 0;
    while (sleep_for(200ms, stop)) {
        const auto commands = server.commands();
        for (; shown < commands.size(); ++shown) {
            if (!is_question.found_in(commands[shown])) show("bot", commands[shown]);
        }
    }
}

void print_web_address(std::uint16_t port, std::string_view password, const std::stop_token& stop) {
    while (!answers(port)) {
        if (!sleep_for(200ms, stop)) return;
    }
    fmt::print(
        "\n     Web interface: http://127.0.0.1:{}/\n"
        "     User: admin   Password: {}\n"
        "     Ctrl+C ends the demo.\n\n",
        port, password);
    std::fflush(stdout);
}

// Prints the bot's log until it exits, and returns its exit status.
std::string run_bot(const std::vector<std::string>& command, const std::stop_token& stop) try {
    const ProcessResult end = run_process(command, {.timeout = std::chrono::hours(24 * 365),
                                                    .output_limit = 64 * 1024,
                                                    .on_output =
                                                        [](std::string_view text) {
                                                            fmt::print("{}", text);
                                                            std::fflush(stdout);
                                                        },
                                                    .stop = stop});
    return fmt::format("status {}\n{}", end.status, end.errors);
} catch (const std::exception& error) {
    return error.what();
}

int run(const std::string& executable, bool by_hand) {
    const Interrupt interrupt;
    const test::TempDir directory;
    test::GameServer server;
    const std::uint16_t port = free_port();
    const std::string password = random_text(10);
    const auto file = directory / "demo.toml";
    replace_file(file, configuration(server, directory, port, password), 0600);

    std::stop_source over;
    std::string ending;
    std::jthread bot = start_thread("bot", [&](const std::stop_token&) {
        ending = run_bot({executable, file.string()}, over.get_token());
        over.request_stop();
    });
    const std::jthread players = start_thread("players", [&](const std::stop_token& stop) {
        by_hand ? play_by_hand(server, stop) : play(server, stop);
    });
    const std::jthread game =
        start_thread("game", [&](const std::stop_token& stop) { show_game(server, stop); });
    const std::jthread commands =
        start_thread("commands", [&](const std::stop_token& stop) { show_commands(server, stop); });
    const std::jthread address = start_thread(
        "address", [&](const std::stop_token& stop) { print_web_address(port, password, stop); });

    interrupt.wait(over.get_token());
    const bool has_ended_by_itself = over.stop_requested();
    over.request_stop();
    bot.join();
    if (has_ended_by_itself) fmt::print(stderr, "The bot has ended: {}\n", ending);
    return has_ended_by_itself ? 1 : 0;
}

int run_game_only() {
    const Interrupt interrupt;
    test::GameServer server;
    fmt::print("Game server port: {}   RCON password: {}   Log: {}\n", server.port(),
               server.password(), server.log_path().string());
    std::fflush(stdout);
    const std::jthread players =
        start_thread("players", [&](const std::stop_token& stop) { play_by_hand(server, stop); });
    const std::jthread commands =
        start_thread("commands", [&](const std::stop_token& stop) { show_commands(server, stop); });
    interrupt.wait();
    return 0;
}

}  // namespace
}  // namespace qv::demo

int main(int argc, char** argv) try {
    if (argc == 2 && std::string_view(argv[1]) == "--game-only") return qv::demo::run_game_only();
    const bool by_hand = argc == 3 && std::string_view(argv[2]) == "--by-hand";
    if (argc != 2 && !by_hand) {
        throw qv::Error("Usage: {} path/to/quorvane [--by-hand] | --game-only", argv[0]);
    }
    return qv::demo::run(argv[1], by_hand);
} catch (const std::exception& error) {
    fmt::print(stderr, "{}\n", error.what());
    return 1;
}
