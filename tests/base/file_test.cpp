#include "base/file.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdlib>

#include "base/error.h"
#include "base/file_lock.h"
#include "support/file_size_limit.h"
#include "support/temp_dir.h"

namespace qv {
namespace {

namespace fs = std::filesystem;

struct stat facts(const fs::path& path) {
    struct stat facts{};
    EXPECT_EQ(lstat(path.c_str(), &facts), 0) << path;
    return facts;
}

std::size_t entries(const fs::path& directory) {
    return static_cast<std::size_t>(
        std::distance(fs::directory_iterator(directory), fs::directory_iterator()));
}

std::string error_of(const std::function<void()>& act) {
    try {
        act();
    } catch (const Error& error) {
        return error.what();
    }
    return "none";
}

TEST(File, reads_what_was_written) {
    const test::TempDir directory;
    const std::string text = std::string(100'000, 'a') + '\0' + "\r\n";
    replace_file(directory / "new", text);
    EXPECT_TRUE(read_file(directory / "new") == text);
    EXPECT_EQ(facts(directory / "new").st_mode & 07777, 0644u);
    replace_file(directory / "new", "");
    EXPECT_EQ(read_file(directory / "new"), "");
    EXPECT_FALSE(read_file("/proc/self/status").empty()) << "a file that claims to be empty";
}

TEST(File, replaces_keeping_owner_mode_and_links) {
    const test::TempDir directory;
    fs::create_directory(directory / "conf");
    replace_file(directory / "conf/real", "old", 0640);
    const bool may_give_away = geteuid() == 0;
    EXPECT_EQ(
        chown((directory / "conf/real").c_str(), may_give_away ? 12 : -1, may_give_away ? 34 : -1),
        0);
    const struct stat before = facts(directory / "conf/real");
    fs::create_symlink("real", directory / "conf/link");
    fs::create_symlink("conf/link", directory / "link");

    replace_file(directory / "link", "new");

    EXPECT_TRUE(fs::is_symlink(directory / "link"));
    EXPECT_TRUE(fs::is_symlink(directory / "conf/link"));
    EXPECT_EQ(read_file(directory / "conf/real"), "new");
    const struct stat after = facts(directory / "conf/real");
    EXPECT_EQ(after.st_mode, before.st_mode);
    EXPECT_EQ(after.st_uid, before.st_uid);
    EXPECT_EQ(after.st_gid, before.st_gid);

    fs::create_symlink("conf/yet to come", directory / "early");
    replace_file(directory / "early", "here");
    EXPECT_EQ(read_file(directory / "conf/yet to come"), "here");
}

TEST(File, leaves_the_old_file_when_the_new_one_does_not_fit) {
    const test::TempDir directory;
    replace_file(directory / "file", "old");
    std::string error;
    {
        const test::FileSizeLimit disk_is_full(1000);
        error = error_of([&] { replace_file(directory / "file", std::string(5000, 'x')); });
    }
    EXPECT_EQ(error, "File too large (os error 27)");
    EXPECT_EQ(read_file(directory / "file"), "old");
    EXPECT_EQ(entries(directory.path()), 1u) << "nothing is left beside it";
}

TEST(File, reports_the_cause_of_an_error) {
    const test::TempDir directory;
    fs::create_directory(directory / "directory");
    fs::create_symlink("loop", directory / "loop");
    struct Case {
        const char* name;
        const char* reading;
        const char* replacing;
    };
    for (const Case& c : {
             Case{"directory", "Is a directory (os error 21)", "Is a directory (os error 21)"},
             Case{"no/file", "No such file or directory (os error 2)",
                  "No such file or directory (os error 2)"},
             Case{"loop", "Too many levels of symbolic links (os error 40)",
                  "Too many levels of symbolic links (os error 40)"},
         }) {
        EXPECT_EQ(error_of([&] { read_file(directory / c.name); }), c.reading);
        EXPECT_EQ(error_of([&] { replace_file(directory / c.name, "x"); }), c.replacing);
    }

    ASSERT_EQ(mkfifo((directory / "pipe").c_str(), 0600), 0);
    EXPECT_EQ(error_of([&] { replace_file(directory / "pipe", "x"); }),
              "Invalid argument (os error 22)");
    EXPECT_TRUE(fs::is_fifo(directory / "pipe"));
    EXPECT_EQ(entries(directory.path()), 3u) << "nothing is left beside them";
}

TEST(FileLock, is_open_for_writing_where_that_is_possible) {
    const test::TempDir directory;
    replace_file(directory / "bot.toml", "");
    for (const auto& [path, access] :
         {std::pair(directory / "bot.toml", O_RDWR), {directory.path(), O_RDONLY}}) {
        const Descriptor lock = lock_for_replacement(path);
        EXPECT_EQ(fcntl(lock.get(), F_GETFL) & O_ACCMODE, access) << path;
    }
}

TEST(File, expands_only_the_current_users_home) {
    const std::string home = std::getenv("HOME") ? std::getenv("HOME") : "";
    setenv("HOME", "/home/bot", 1);
    EXPECT_EQ(expand_home("~/logs/games.log"), "/home/bot/logs/games.log");
    EXPECT_EQ(expand_home("~"), "/home/bot");
    EXPECT_EQ(expand_home("~root/x"), "~root/x");
    EXPECT_EQ(expand_home("/a/~/b"), "/a/~/b");
    setenv("HOME", "", 1);
    setenv("USERPROFILE", "/users/bot", 1);
    EXPECT_EQ(expand_home("~/x"), "/users/bot/x");
    unsetenv("USERPROFILE");
    setenv("HOME", home.c_str(), 1);
}

}  // namespace
}  // namespace qv
