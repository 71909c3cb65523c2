// Runs the executable against simulated game servers, so that it can be tried without the game.
//
//     demo path/to/quorvane             a standalone bot with scripted players
//     demo path/to/quorvane --by-hand   the same, with actions from standard input (by_hand.h)
//     demo --fleet                      a master, two bots and a hub (fleet_demo.h)
//     demo --game-only                  a game server as with --by-hand, without a bot

#include <fmt/format.h>

#include <array>
#include <cstdio>
#include <exception>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

#include "base/error.h"
#include "base/file.h"
#include "base/interrupt.h"
#include "base/pattern.h"
#include "base/process.h"
#include "base/random.h"
#include "base/thread.h"
#include "by_hand.h"
#include "console.h"
#include "core/log_tailer.h"
#include "fleet_demo.h"
#include "history.h"
#include "processes.h"
#include "storage/create_storage.h"
#include "support/game_server.h"
#include "support/match.h"
#include "support/temp_dir.h"

namespace qv::demo {
namespace {

using namespace std::chrono_literals;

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
server_cfg_path = "{}"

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
                       server.log_path().string(), write_game_files(server).string(), web_port,
                       web_password, (directory / "chat").string());
}

constexpr int owner = 0;
constexpr std::array<std::string_view, 6> orders{
    "!list", "!warn 2 camping", "!slap 3", "!kick 4 mind your language", "!balance", "!status"};

// Plays a scripted match with an administrator among the players.
void play(test::GameServer& server, const std::stop_token& stop) {
    server.join(owner, {.name = "Owner", .team = Team::Red});
    sleep_for(3s, stop);
    server.say(owner, "!iamgod");
    test::Match match(server, 10, /*seed=*/1, /*idle_slot=*/owner);
    for (std::size_t turn = 1; sleep_for(400ms, stop); ++turn) {
        match.step();
        const auto first = server.player(owner);
        if (turn % 30 == 0 && first && first->name == "Owner") {
            server.say(owner, orders[turn / 30 % orders.size()]);
        }
    }
}

void show(Console& console, std::string_view who, std::string_view what) {
    console.print(fmt::format("     {:<4} | {}\n", who, what));
}

// Prints the game log, without the most frequent events.
void show_game(Console& console, const test::GameServer& server, const std::stop_token& stop) {
    const Pattern is_worth_showing("(Connect|Disconnect|say|sayteam|Kill|Flag|Callvote|InitGame):");
    LogTailer log(server.log_path(), 100ms);
    log.start();
    while (const auto line = log.next_line(stop)) {
        if (is_worth_showing.found_in(*line)) show(console, "game", *line);
    }
}

// Prints the bot's RCON commands, without its periodic queries.
void show_commands(Console& console, const test::GameServer& server, const std::stop_token& stop) {
    const Pattern is_question("^(status|players|serverinfo|dumpuser .*)$");
    std::size_t shown = 0;
    while (sleep_for(200ms, stop)) {
        const auto commands = server.commands();
        for (; shown < commands.size(); ++shown) {
            if (!is_question.found_in(commands[shown])) show(console, "bot", commands[shown]);
        }
    }
}

// Prints the bot's log until it exits. Returns the reason if it failed, otherwise an empty string.
std::string run_bot(Console& console, const std::vector<std::string>& command,
                    const std::stop_token& stop) try {
    const ProcessResult end =
        run_process(command, {.timeout = std::chrono::hours(24 * 365),
                              .output_limit = 64 * 1024,
                              .on_output = [&](std::string_view text) { console.print(text); },
                              .stop = stop});
    if (end.status == 0 || stop.stop_requested()) return "";
    return fmt::format("status {}\n{}", end.status, end.errors);
} catch (const std::exception& error) {
    return error.what();
}

void run_standalone(const std::string& executable, bool by_hand) {
    const Interrupt interrupt;
    Console console;
    const test::TempDir directory;
    test::GameServer server;
    const std::uint16_t port = choose_web_port();
    const std::string password = random_text(10);
    const auto file = directory / "demo.toml";
    replace_file(file, configuration(server, directory, port, password), 0600);
    add_history(*create_storage("sqlite://" + (directory / "demo.db").string()));

    std::stop_source finished;
    std::string failure;
    std::jthread bot = start_thread("bot", [&](const std::stop_token&) {
        failure = run_bot(console, {executable, file.string()}, finished.get_token());
        // A successful exit is a restart from the web interface, after which the demo goes on.
        if (!failure.empty()) finished.request_stop();
    });
    const std::jthread players = start_thread("players", [&](const std::stop_token& stop) {
        by_hand ? play_by_hand(server, stop) : play(server, stop);
    });
    const std::jthread game = start_thread(
        "game", [&](const std::stop_token& stop) { show_game(console, server, stop); });
    const std::jthread commands = start_thread(
        "commands", [&](const std::stop_token& stop) { show_commands(console, server, stop); });
    const std::jthread sign_in = start_thread("sign-in", [&](const std::stop_token& stop) {
        while (!accepts_connections(port)) {
            if (!sleep_for(200ms, stop)) return;
        }
        console.show_sign_in(port, password, /*pinned=*/!by_hand);
    });

    interrupt.wait(finished.get_token());
    finished.request_stop();
    bot.join();
    kill_processes_using(file);
    if (!failure.empty()) throw Error("The bot has exited: {}", failure);
}

void run_game_only() {
    Console console;
    const Interrupt interrupt;
    test::GameServer server;
    fmt::print("Game server port: {}   RCON password: {}   Log: {}\n", server.port(),
               server.password(), server.log_path().string());
    std::fflush(stdout);
    const std::jthread players =
        start_thread("players", [&](const std::stop_token& stop) { play_by_hand(server, stop); });
    const std::jthread commands = start_thread(
        "commands", [&](const std::stop_token& stop) { show_commands(console, server, stop); });
    interrupt.wait();
}

}  // namespace
}  // namespace qv::demo

int main(int argc, char** argv) try {
    const std::string_view last = argv[argc - 1];
    if (argc == 2 && last == "--game-only") {
        qv::demo::run_game_only();
    } else if (argc == 2 && last == "--fleet") {
        qv::demo::run_fleet();
    } else if (argc == 2 || (argc == 3 && last == "--by-hand")) {
        qv::demo::run_standalone(argv[1], argc == 3);
    } else {
        throw qv::Error("Usage: {} path/to/quorvane [--by-hand] | --fleet | --game-only", argv[0]);
    }
    return 0;
} catch (const std::exception& error) {
    fmt::print(stderr, "{}\n", error.what());
    return 1;
}
