#pragma once

#include <benchmark/benchmark.h>

// Google Benchmark prints a benchmark's error, but exits with status 0 all the same.
namespace qv::bench {

inline bool has_failed = false;

// Reports the error, and makes run_all() return 1.
inline void fail(benchmark::State& state, const char* reason) {
    state.SkipWithError(reason);
    has_failed = true;
}

// Runs the registered benchmarks and returns the exit status.
inline int run_all(int argc, char** argv) {
    benchmark::Initialize(&argc, argv);
    if (benchmark::ReportUnrecognizedArguments(argc, argv)) return 1;
    benchmark::RunSpecifiedBenchmarks();
    benchmark::Shutdown();
    return has_failed ? 1 : 0;
}

}  // namespace qv::bench
