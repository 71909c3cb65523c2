#include "by_hand.h"

#include <fmt/format.h>
#include <poll.h>
#include <unistd.h>

#include <array>
#include <csignal>
#include <istream>
#include <sstream>
#include <string>

namespace qv::demo {
namespace {

std::string read_word(std::istream& line) {
    std::string text;
    line >> text;
    return text;
}

std::string read_rest(std::istream& line) {
    std::string text;
    std::getline(line >> std::ws, text);
    return text;
}

void run_action(test::GameServer& server, const std::string& text) {
    std::istringstream line(text);
    const std::string action = read_word(line);
    if (action == "map") return server.change_map(read_word(line));
    if (action == "silence") return server.ignore(read_rest(line));
    if (action == "answer") return server.stop_ignoring();

    int slot = -1;
    line >> slot;
    if (action == "join") {
        const Team team = team_from_game(read_word(line));
        server.join(slot, {.name = read_rest(line), .team = team});
    } else if (action == "say") {
        server.say(slot, read_rest(line));
    } else if (action == "name") {
        server.rename(slot, read_rest(line));
    } else if (action == "team") {
        server.change_team(slot, team_from_game(read_word(line)));
    } else if (action == "vote") {
        server.call_vote(slot, read_rest(line));
    } else if (int victim = -1; action == "kill" && line >> victim) {
        server.kill(slot, victim);
        server.spawn(victim);
    } else if (action == "leave") {
        server.leave(slot);
    } else {
        fmt::print("Unknown action: {}\n", text);
    }
}

}  // namespace

void play_by_hand(test::GameServer& server, const std::stop_token& stop) {
    std::string typed;
    while (!stop.stop_requested()) {
        pollfd input{.fd = STDIN_FILENO, .events = POLLIN, .revents = 0};
        if (::poll(&input, 1, 200) <= 0) continue;
        std::array<char, 4096> bytes;
        const ssize_t size = ::read(STDIN_FILENO, bytes.data(), bytes.size());
        if (size <= 0) {
            ::kill(::getpid(), SIGINT);
            return;
        }
        typed.append(bytes.data(), static_cast<std::size_t>(size));
        for (std::size_t end; (end = typed.find('\n')) != std::string::npos;) {
            run_action(server, typed.substr(0, end));
            typed.erase(0, end + 1);
        }
    }
}

}  // namespace qv::demo
