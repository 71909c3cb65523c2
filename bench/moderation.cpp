// Moderation against a simulated server with the real flood limit: the time from an admin's "!kick"
// in the log to its datagram, idle and under load, and then a busy match.
//
//     moderation [seconds of the busy match, default 600]

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <chrono>
#include <cstdlib>
#include <string_view>
#include <thread>
#include <vector>

#include "base/error.h"
#include "base/log.h"
#include "base/text.h"
#include "base/thread.h"
#include "bot/live_bot.h"

namespace qv {
namespace {

using namespace std::chrono_literals;
using test::LiveBot;

// Kicks the players of consecutive slots and prints the latency of each kick.
void measure_kicks(std::string_view label, LiveBot& live, int first_slot, int count,
                   std::chrono::milliseconds pause) {
    std::vector<double> seconds;
    for (int slot = first_slot; slot < first_slot + count; ++slot) {
        const auto start = std::chrono::steady_clock::now();
        live.server.say(LiveBot::admin_slot, fmt::format("!kick {}", slot));
        if (!live.server.wait_for(fmt::format("clientkick {}", slot), 2min)) {
            throw Error("The kick never arrived");
        }
        const std::chrono::duration<double> latency = std::chrono::steady_clock::now() - start;
        seconds.push_back(latency.count());
        std::this_thread::sleep_for(pause);
    }
    fmt::print("!kick, {}: {:.2f} s\n", label, fmt::join(seconds, " "));
}

void measure_on_a_full_server() {
    LiveBot live(32);
    live.server.change_map("ut4_abbey");
    measure_kicks("during the greetings of the first map change", live, 1, 4, 1s);
    live.context().rcon.flush(Priority::announcement, 1min);
    measure_kicks("idle", live, 5, 6, 1100ms);

    live.server.kill(30, 31);  // "!topstats" has something to show
    const std::jthread guest = start_thread("guest", [&](const std::stop_token& stop) {
        while (sleep_for(300ms, stop)) live.server.say(31, "!topstats");
    });
    measure_kicks("while a guest spams !topstats", live, 11, 8, 4s);
}

void measure_after_mass_join() {
    LiveBot live(1);
    for (int slot = 1; slot < 32; ++slot) live.join_new_player(slot);
    measure_kicks("after 31 new players at once", live, 1, 1, 0s);
}

bool run_busy_match(std::chrono::seconds duration) {
    LiveBot live(32);
    const test::BusyMatchReport report = play_busy_match(live, duration);
    fmt::print("Busy match of {} s: {} commands, {} kicks, {} bans, {} web writes, {} problems\n",
               duration.count(), live.server.commands().size(), report.kicks, report.bans,
               report.web_writes, report.problems.size());
    for (const std::string& problem : report.problems) fmt::print("  {}\n", problem);
    return report.problems.empty();
}

}  // namespace
}  // namespace qv

int main(int argc, char** argv) {
    ::setenv("QV_LOG", "off", 0);
    qv::log::start();
    const int seconds = qv::parse_number<int>(argc > 1 ? argv[1] : "").value_or(600);
    qv::measure_on_a_full_server();
    qv::measure_after_mass_join();
    return qv::run_busy_match(std::chrono::seconds(seconds)) ? 0 : 1;
}
