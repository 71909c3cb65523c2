// The move from SQLite to MariaDB: rows per second, and the peak memory of this process, which must
// stay below 100 MB however many rows there are.
#include "storage/migration.h"

#include <benchmark/benchmark.h>

#include "failure.h"
#include "storage/create_storage.h"
#include "storage/sqlite/connection.h"
#include "support/mariadb.h"
#include "support/memory_usage.h"
#include "support/temp_dir.h"

namespace qv {
namespace {

void copies_chat_lines(benchmark::State& state) {
    const test::TempDir directory;
    const auto source = create_storage("sqlite://" + (directory / "store.db").string());
    const auto player = source->save_client(Client("guid", "anna"));
    sql::SqliteConnection(directory / "store.db")
        .execute(
            "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < ?) "
            "INSERT INTO chat_messages (client_id, client_name, message) "
            "SELECT ?, 'anna', 'hello everybody, ready for map ' || i FROM n",
            state.range(0), player);
    const std::string target = test::MariaDb::shared().new_database();

    for (auto _ : state) copy_to_mysql(*source, target);

    const double peak_megabytes = test::peak_resident_megabytes();
    state.counters["peak_MB"] = peak_megabytes;
    state.SetItemsProcessed(state.range(0));
    if (peak_megabytes >= 100) bench::fail(state, "used 100 MB of memory or more");
}

BENCHMARK(copies_chat_lines)
    ->Arg(10'000)
    ->Arg(1'000'000)
    ->Iterations(1)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace qv

int main(int argc, char** argv) {
    return qv::bench::run_all(argc, argv);
}
