// How the web API's lists scale: each request against a SQLite store with 1,000 rows per table and
// against one with 100,000 players, 100,000 penalties and 1,000,000 chat lines. Fails when a first
// page or a player's details take more than 3 times as long. An argument replaces the 100,000.
#include <fmt/format.h>
#include <sqlite3.h>

#include <algorithm>
#include <chrono>
#include <string>
#include <vector>

#include "base/text.h"
#include "model/accounts.h"
#include "storage/create_storage.h"
#include "support/temp_dir.h"
#include "web/router.h"

namespace {

using namespace qv;
using Milliseconds = std::chrono::duration<double, std::milli>;

struct Case {
    std::string_view path;
    std::string_view query = {};
    bool must_scale = false;
};

constexpr double max_ratio = 3;
constexpr Case cases[] = {
    {"/chat", "", true},
    {"/penalties", "", true},
    {"/players/500", "", true},
    {"/clients"},
    {"/clients", "sort_by=name"},
    {"/clients", "search=player12"},
    {"/clients/search", "q=nobody"},
    {"/chat", "client_id=500"},
    {"/chat", "query=nothing"},
    {"/servers/1/known-users"},
    {"/stats/summary"},
};

constexpr std::string_view fill_script = R"(
BEGIN;
CREATE TEMP TABLE numbers AS
    WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < {lines})
    SELECT i, datetime(1700000000 + i * 10, 'unixepoch') AS at FROM n;
INSERT INTO clients (guid, name, ip, last_visit)
    SELECT printf('%032X', i), 'player' || i, printf('10.%d.%d.%d', i >> 16, (i >> 8) & 255, i & 255), at
    FROM numbers WHERE i <= {players};
INSERT INTO aliases (client_id, alias) SELECT id, 'alias' || id FROM clients;
INSERT INTO server_clients (server_id, client_guid) SELECT 1, guid FROM clients;
INSERT INTO penalties (type, client_id, reason, time_add)
    SELECT CASE i % 4 WHEN 0 THEN 'Ban' WHEN 1 THEN 'TempBan' ELSE 'Warning' END, i, 'reason', at
    FROM numbers WHERE i <= {players};
INSERT INTO chat_messages (client_id, client_name, channel, message, time_add)
    SELECT 1 + i % {players}, 'player', 'SAY', 'ready for the next map? ' || i, at FROM numbers;
COMMIT;
)";

void fill(const std::filesystem::path& file, int players, int lines) {
    const std::string script =
        fmt::format(fill_script, fmt::arg("players", players), fmt::arg("lines", lines));
    sqlite3* opened = nullptr;
    sqlite3_open(file.c_str(), &opened);
    const std::unique_ptr<sqlite3, decltype(&sqlite3_close)> database(opened, sqlite3_close);
    if (sqlite3_exec(opened, script.c_str(), nullptr, nullptr, nullptr) != SQLITE_OK) {
        throw Error(sqlite3_errmsg(opened));
    }
}

// The median over about a second of requests.
Milliseconds time_request(const web::Router& router, const net::Request& request) {
    using Clock = std::chrono::steady_clock;
    std::vector<Milliseconds> times;
    const auto end = Clock::now() + std::chrono::seconds(1);
    while (times.size() < 3 || Clock::now() < end) {
        const auto start = Clock::now();
        const net::Response response = router.handle(request);
        times.emplace_back(Clock::now() - start);
        if (response.status != 200) throw Error("{}: {}", request.path, response.body);
    }
    std::ranges::sort(times);
    return times[times.size() / 2];
}

// One time for each case.
std::vector<Milliseconds> measure(int players, int lines) {
    const test::TempDir directory;
    const auto storage = create_storage("sqlite://" + (directory / "store.db").string());
    fill(directory / "store.db", players, lines);

    web::LiveFeed live_feed(nullptr);
    const web::AppState app{.config = {},
                            .config_path = {},
                            .storage = *storage,
                            .bot_context = nullptr,
                            .tokens = web::Tokens(web::Tokens::random_secret()),
                            .live_feed = live_feed,
                            .dummy_password_hash = {}};
    const web::Router router(app);
    AdminUser admin;
    admin.role = "admin";
    const net::Header authorization{"authorization", "Bearer " + app.tokens.issue(admin)};

    std::vector<Milliseconds> times;
    for (const Case& one : cases) {
        times.push_back(time_request(router, {.method = "GET",
                                              .path = fmt::format("/api/v1{}", one.path),
                                              .query = std::string(one.query),
                                              .headers = {authorization}}));
    }
    return times;
}

}  // namespace

int main(int argc, char** argv) try {
    const int players = parse_number<int>(argc > 1 ? argv[1] : "").value_or(100'000);
    const auto small = measure(1'000, 1'000);
    const auto large = measure(players, players * 10);

    bool passed = true;
    fmt::print("{:<36}{:>12}{:>12}{:>8}\n", "players", 1'000, players, "ratio");
    for (std::size_t i = 0; i < std::size(cases); ++i) {
        const double ratio = large[i] / small[i];
        const bool too_slow = cases[i].must_scale && ratio > max_ratio;
        passed = passed && !too_slow;
        fmt::print("{:<36}{:>9.3f} ms{:>9.3f} ms{:>8.1f}{}\n",
                   fmt::format("{} {}", cases[i].path, cases[i].query), small[i].count(),
                   large[i].count(), ratio, too_slow ? "  TOO SLOW" : "");
    }
    return passed ? 0 : 1;
} catch (const std::exception& error) {
    fmt::print(stderr, "web_lists: {}\n", error.what());
    return 1;
}
