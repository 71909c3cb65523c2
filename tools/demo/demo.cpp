// Runs the bot against a simulated game server on which an evening is played, so that everything it
// does can be seen without a game: `demo path/to/quorvane`. With `--by-hand` nobody plays by
// himself (see by_hand.h). `demo --game-only` runs that server without a bot and prints how to
// reach it, for bots that are started separately.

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

// The usual port of the web interface, or any other one while that is taken.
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

std::string configuration(const test::GameServer& server, const test::TempDir& folder,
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
                       (folder / "demo.db").string(), server.port(), server.password(),
                       server.log_path().string(), web_port, web_password,
                       (folder / "chat").string());
}

constexpr int owner = 0;
constexpr std::array<std::string_view, 6> orders{
    "!list", "!warn 2 camping", "!slap 3", "!kick 4 mind your language", "!balance", "!status"};

// An evening on the server, with an administrator among the players.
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

// What the game server writes into its log, without what happens all the time.
void show_game(const test::GameServer& server, const std::stop_token& stop) {
    const Pattern is_worth_showing("(Connect|Disconnect|say|sayteam|Kill|Flag|Callvote|InitGame):");
    LogTailer log(server.log_path(), 100ms);
    log.start();
    while (const auto line = log.next_line(stop)) {
        if (is_worth_showing.found_in(*line)) show("game", *line);
    }
}

// What the bot tells the game server, without the questions that it keeps asking.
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

void say_where(std::uint16_t port, std::string_view password, const std::stop_token& stop) {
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

// Shows what the bot logs until it ends. Returns how it ended.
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
    const test::TempDir folder;
    test::GameServer server;
    const std::uint16_t port = free_port();
    const std::string password = random_text(10);
    const auto file = folder / "demo.toml";
    replace_file(file, configuration(server, folder, port, password), 0600);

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
        "address", [&](const std::stop_token& stop) { say_where(port, password, stop); });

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
