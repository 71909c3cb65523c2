#include <benchmark/benchmark.h>

#include <array>
#include <string>
#include <vector>

#include "parsers/urbanterror/log_line.h"

namespace qv {
namespace {

// The lines of a busy match in about the shares in which they occur.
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

}  // namespace
}  // namespace qv

BENCHMARK_MAIN();
