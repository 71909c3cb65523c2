// A day on a full server, replayed as fast as the bot takes it: 64 players and 200,000 log lines.
// The game server runs in a process of its own, so that the memory shown is the bot's.

#include <fmt/format.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdlib>
#include <fstream>
#include <map>
#include <string>

#include "base/error.h"
#include "base/log.h"
#include "base/thread.h"
#include "bot/bot.h"
#include "storage/create_storage.h"
#include "support/game_server.h"
#include "support/match.h"
#include "support/memory_usage.h"
#include "support/temp_dir.h"

namespace qv {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;
using Counts = std::map<std::string, int, std::less<>>;

constexpr int players = 64;
constexpr int lines = 200'000;
constexpr std::string_view checkpoint = "are you with me?";
constexpr std::string_view end_of_day = "good night";

int count_lines(const std::filesystem::path& log) {
    std::ifstream file(log);
    return static_cast<int>(std::count(std::istreambuf_iterator<char>(file), {}, '\n'));
}

// The game server's side. It pauses periodically until the bot has caught up.
void play_a_day(const std::filesystem::path& log, int bot) {
    test::GameServer server({.log = log, .max_clients = players});
    server.lift_flood_limit();
    const std::uint16_t port = server.port();
    if (::write(bot, &port, sizeof port) != sizeof port) return;
    server.wait_for("serverinfo", 60s);  // the bot's last query before it follows the log

    test::Match match(server, players);
    char caught_up = 0;
    do {
        for (int step = 0; step < 500; ++step) match.step();
        server.write_log(fmt::format("say: 0 Referee: {}", checkpoint));
    } while (::read(bot, &caught_up, 1) == 1 && count_lines(log) < lines);
    server.write_log(fmt::format("say: 0 Referee: {}", end_of_day));
}

// Counts the log from that offset on, to compare with the bot's results.
Counts count_log(const std::filesystem::path& log, std::uintmax_t start, const BotContext& bot,
                 int& line_count) {
    Counts counts;
    std::ifstream file(log);
    file.seekg(static_cast<std::streamoff>(start));
    for (std::string line; std::getline(file, line); ++line_count) {
        const ParsedAction action = bot.parser.parse_line({line, std::nullopt, line});
        if (const auto* event = std::get_if<Event>(&action)) {
            ++counts[std::string(bot.event_registry.get_key(event->event_type))];
        }
    }
    return counts;
}

int run_bot(const std::filesystem::path& directory, const std::filesystem::path& log, int game) {
    std::uint16_t port = 0;
    if (::read(game, &port, sizeof port) != sizeof port) throw Error("no game server");

    QuorvaneConfig config;
    config.server.game_log = log.string();
    config.server.delay = 0.01;
    const auto storage = create_storage("sqlite://" + (directory / "day.db").string());
    Bot bot(config, "",
            RconClient(resolve_host_port("127.0.0.1", port), "rcon-secret",
                       RconTiming{.reply_window = 1ms, .command_interval = 0ms}),
            *storage, standalone_wording);

    const auto log_start = std::filesystem::file_size(log);
    const auto start = Clock::now();
    std::atomic<double> most_at_start = 0;
    std::atomic<double> most_later = 0;
    const std::jthread meter = start_thread("meter", [&](const std::stop_token& stop) {
        while (sleep_for(500ms, stop)) {
            const double now = test::resident_megabytes();
            auto& most = Clock::now() - start < 5s ? most_at_start : most_later;
            most = std::max<double>(most, now);
        }
    });

    Counts handled;
    bot.run([&](const Event& event) {
        std::string_view key = bot.context().event_registry.get_key(event.event_type);
        // Team kills and team hits are logged like any others.
        if (key.ends_with("_TEAM")) key.remove_suffix(5);
        ++handled[std::string(key)];
        if (!event.text()) return;
        const bool game_is_gone = *event.text() == checkpoint && ::write(game, "", 1) != 1;
        if (*event.text() == end_of_day || game_is_gone) bot.context().controls.stop();
    });
    const double seconds = std::chrono::duration<double>(Clock::now() - start).count();

    int line_count = 0;
    int lost = 0;
    for (const auto& [key, count] : count_log(log, log_start, bot.context(), line_count)) {
        lost += std::max(0, count - handled[key]);
    }
    fmt::print("A day on a full server: {} lines in {:.0f} s ({:.0f} a second), {} events lost\n",
               line_count, seconds, line_count / seconds, lost);
    fmt::print("Memory: at most {:.1f} MB in the first 5 s, {:.1f} MB later\n",
               most_at_start.load(), most_later.load());
    return lost == 0 ? 0 : 1;
}

}  // namespace
}  // namespace qv

int main() {
    ::setenv("QV_LOG", "off", 0);
    const qv::test::TempDir directory;
    const auto log = directory / "games.log";
    int ends[2];
    if (::socketpair(AF_UNIX, SOCK_STREAM, 0, ends) != 0) return 1;
    const pid_t game = ::fork();
    if (game == 0) {
        qv::play_a_day(log, ends[1]);
        std::_Exit(0);
    }
    ::close(ends[1]);
    qv::log::start();
    const int status = qv::run_bot(directory.path(), log, ends[0]);
    ::close(ends[0]);
    ::waitpid(game, nullptr, 0);
    return status;
}
