// Deserializing a batch of players into records, compared with only parsing the text with the JSON
// library.
#include <benchmark/benchmark.h>

#include "record/json.h"

namespace {

using namespace qv;

struct Player {
    std::string guid;
    std::string name;
    std::optional<std::string> ip;
    std::uint64_t group_bits = 0;
    std::vector<std::string> aliases;
    std::optional<std::string> auth;

    QV_RECORD(Player,
              QV_FIELD(guid),
              QV_FIELD(name),
              QV_FIELD(ip),
              QV_FIELD(group_bits),
              QV_FIELD(aliases),
              QV_FIELD(auth).defaulted());
};

struct Batch {
    std::int64_t server_id = 0;
    std::vector<Player> players;

    QV_RECORD(Batch,
              QV_FIELD(server_id),
              QV_FIELD(players));
};

Batch batch() {
    Batch batch{7, {}};
    for (int i = 0; i < 64; ++i) {
        batch.players.push_back({fmt::format("{:032X}", 0x5eed * (i + 1)),
                                 fmt::format("^{}Player{}", i % 9, i),
                                 fmt::format("10.1.{}.{}", i, 255 - i),
                                 std::uint64_t{1} << (i % 8),
                                 {fmt::format("Old name {}", i), "UnnamedPlayer"},
                                 fmt::format("account{}", i)});
    }
    return batch;
}

void read_players_into_records(benchmark::State& state) {
    const std::string text = record::to_json(batch());
    for (auto _ : state) {
        benchmark::DoNotOptimize(record::from_json<Batch>(text));
    }
    state.SetBytesProcessed(state.iterations() * static_cast<std::int64_t>(text.size()));
}
BENCHMARK(read_players_into_records);

void parse_players_into_generic_value(benchmark::State& state) {
    const std::string text = record::to_json(batch());
    for (auto _ : state) {
        benchmark::DoNotOptimize(Json::parse(text));
    }
    state.SetBytesProcessed(state.iterations() * static_cast<std::int64_t>(text.size()));
}
BENCHMARK(parse_players_into_generic_value);

void write_players(benchmark::State& state) {
    const Batch players = batch();
    for (auto _ : state) {
        benchmark::DoNotOptimize(record::to_json(players));
    }
    state.SetBytesProcessed(state.iterations() *
                            static_cast<std::int64_t>(record::to_json(players).size()));
}
BENCHMARK(write_players);

}  // namespace

BENCHMARK_MAIN();
