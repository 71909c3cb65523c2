#include <benchmark/benchmark.h>

#include <array>
#include <fstream>
#include <memory>
#include <string>
#include <vector>

#include "base/log.h"
#include "base/queue.h"
#include "base/thread.h"
#include "bot/event_handler.h"
#include "bot/game_log.h"
#include "parsers/urbanterror/urban_terror_parser.h"
#include "storage/create_storage.h"
#include "support/temp_dir.h"

namespace qv {
namespace {

// The log lines of a busy match, in realistic proportions.
std::vector<LogLine> mixed_lines(std::size_t count) {
    constexpr std::array<std::string_view, 20> lines = {
        "Hit: 5 2 2 34: Rico hit Ana the Unkillable in the Torso",
        "Hit: 11 7 0 100: Someone hit Somebody else in the Head",
        "Hit: 5 2 13 9: Rico hit Ana the Unkillable in the Right foot",
        "Hit: 3 8 3 27: Bo hit Cy in the Vest",
        "Hit: 5 2 5 14: Rico hit Ana the Unkillable in the Right arm",
        "Kill: 2 5 19: Rico killed Ana the Unkillable by UT_MOD_M4",
        "Kill: 7 11 14: Someone killed Somebody else by UT_MOD_SR8",
        "Kill: 8 3 1: Cy killed Bo by UT_MOD_KNIFE",
        "Item: 2 ut_weapon_m4",
        "Item: 5 ut_item_vest",
        "Item: 3 team_CTF_redflag",
        "ClientSpawn: 5",
        "ClientSpawn: 11",
        "say: 5 Ana the Unkillable: who else is using that gun again?",
        "sayteam: 3 Bo: red base, two of them",
        "Flag: 3 0: team_CTF_redflag",
        "ClientUserinfoChanged: 5 n\\Ana the "
        "Unkillable\\t\\2\\r\\2\\tl\\0\\f0\\\\f1\\\\f2\\\\a0\\0",
        "ClientUserinfo: 5 \\ip\\10.0.0.5:27960\\name\\Ana the Unkillable\\racered\\2\\raceblue\\2"
        "\\rate\\25000\\ut_timenudge\\0\\cg_rgb\\128 128 128\\funred\\ninja\\funblue\\\\gear"
        "\\GLAORWA\\cl_guid\\0123456789ABCDEF0123456789ABCDEF",
        "ClientJumpRunStarted: 3 - way: 1",
        "SurvivorWinner: Red",
    };
    std::vector<LogLine> mixed;
    mixed.reserve(count);
    for (std::size_t i = 0; i < count; ++i) {
        const std::string line = " 12:34 " + std::string(lines[i * 7 % lines.size()]);
        mixed.push_back({line, {}, line});
    }
    return mixed;
}

void log_lines_into_events(benchmark::State& state) {
    const EventRegistry events;
    const LogLineReader reader(events);
    const std::vector<LogLine> lines = mixed_lines(1'000'000);
    for (auto _ : state) {
        for (const LogLine& line : lines) benchmark::DoNotOptimize(reader.read(line));
    }
    state.SetItemsProcessed(state.iterations() * lines.size());
}
BENCHMARK(log_lines_into_events)->Unit(benchmark::kMillisecond);

struct IdlePlugin : Plugin {
    IdlePlugin() { info_.name = "idle"; }
    const PluginInfo& info() const override { return info_; }
    void on_event(const Event&, const BotContext&) override {}
    std::optional<std::vector<std::string_view>> subscribed_events() const override {
        return std::nullopt;
    }

    PluginInfo info_;
};

// From the log file through parser, queue and event handler to a plugin that does nothing, with 16
// players on the server.
void log_file_to_plugin(benchmark::State& state) {
    const log::Capture quiet;
    const test::TempDir directory;
    const std::filesystem::path path = directory / "games.log";
    std::ofstream file(path);
    const std::vector<LogLine> lines = mixed_lines(200'000);

    const RconClient rcon(resolve_host_port("127.0.0.1", 1), "");
    const auto storage = create_storage("sqlite://:memory:");
    GameState game("iourt43");
    const EventRegistry registry;
    const UrbanTerrorParser parser(rcon, registry);
    Clients clients;
    for (int slot = 0; slot < 16; ++slot) clients.connect(std::to_string(slot), Client("", "Rico"));
    Queue<Event> events(1024);
    const BotContext bot{rcon, *storage, game, registry, parser, clients, [&](Event event) {
                             return events.try_push(event);
                         }};
    PluginRegistry plugins;
    plugins.register_plugin(std::make_unique<IdlePlugin>());
    EventHandler handler(bot, plugins, [](const Event&) {});

    GameLog log(path, std::chrono::milliseconds(1), "Log tailer active");
    log.open(bot);
    const std::jthread follower =
        start_thread("log", [&](const std::stop_token& stop) { log.follow(bot, events, stop); });
    for (auto _ : state) {
        for (const LogLine& line : lines) file << line.raw << '\n';
        file << "ShutdownGame:\n" << std::flush;
        while (auto event = events.pop()) {
            const bool is_last = registry.get_key(event->event_type) == "EVT_GAME_EXIT";
            handler.handle(*std::move(event));
            if (is_last) break;
        }
    }
    state.SetItemsProcessed(state.iterations() * lines.size());
}
BENCHMARK(log_file_to_plugin)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
}  // namespace qv

BENCHMARK_MAIN();
