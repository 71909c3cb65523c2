#include "gamefiles/game_log_check.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <thread>

#include "base/file.h"
#include "support/temp_dir.h"

namespace qv::gamefiles {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;

TEST(GameLogCheck, describes_size_and_age_of_a_readable_file) {
    const test::TempDir game;
    const fs::path log = game / "games.log";
    const std::tuple<std::size_t, std::chrono::seconds, std::string_view> cases[] = {
        {1023, 0s, "OK — 1023 B, updated in the last minute"},
        {1024, 60s, "OK — 1.0 KB, last updated 1 minute(s) ago"},
        {1536, 1h, "OK — 1.5 KB, last updated 1 hour(s) ago"},
        {1 << 20, 72h, "OK — 1.0 MB, last updated 3 day(s) ago — is the game server running?"},
        {0, -1h, "OK — 0 B, modification time unknown"},
    };
    for (const auto& [size, age, message] : cases) {
        replace_file(log, std::string(size, 'x'));
        fs::last_write_time(log, fs::file_time_type::clock::now() - age);
        const auto check = check_game_log(" " + log.string() + " ");
        EXPECT_EQ(check.message, message);
        EXPECT_TRUE(check.ok);
        EXPECT_EQ(check.path, " " + log.string() + " ");
        EXPECT_EQ(check.resolved_path, fs::canonical(log).string());
    }
}

TEST(GameLogCheck, reports_what_is_no_log) {
    const std::tuple<std::string, bool, std::string_view> cases[] = {
        {"   ", false, "Game log path is empty"},
        {" /absent/games.log", false, "File does not exist: /absent/games.log"},
        {"/", true, "Path exists but is not a regular file: /"},
    };
    for (const auto& [path, exists, message] : cases) {
        const auto check = check_game_log(path);
        EXPECT_EQ(check.message, message);
        EXPECT_EQ(check.exists, exists);
        EXPECT_EQ(check.size.has_value(), exists);
        EXPECT_FALSE(check.ok || check.is_file || check.readable);
    }
}

TEST(GameLogCheck, names_a_missing_permission) {
    const test::TempDir game;
    const std::string log = game / "games.log";
    replace_file(log, "");
    fs::permissions(game.path(), fs::perms::none);
    std::jthread([&] {
        // Permissions do not bind root. The raw system call changes the calling thread only.
        if (geteuid() == 0) {
            ASSERT_EQ(syscall(SYS_setresuid, -1, 65534, -1), 0);
        }
        EXPECT_EQ(
            check_game_log(log).message,
            fmt::format("Permission denied reading {}: Permission denied (os error 13)", log));
    });
    fs::permissions(game.path(), fs::perms::owner_all);
}

}  // namespace
}  // namespace qv::gamefiles
