#include "base/file.h"

#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include <csignal>
#include <cstdlib>

#include "base/error.h"
#include "support/temp_dir.h"

namespace qv {
namespace {

namespace fs = std::filesystem;

struct stat facts(const fs::path& path) {
    struct stat facts {};
    EXPECT_EQ(lstat(path.c_str(), &facts), 0) << path;
    return facts;
}

std::size_t entries(const fs::path& folder) {
    return static_cast<std::size_t>(
        std::distance(fs::directory_iterator(folder), fs::directory_iterator()));
}

std::string fault_of(const std::function<void()>& act) {
    try {
        act();
    } catch (const Error& error) {
        return error.what();
    }
    return "none";
}

TEST(File, ReadsWhatWasWritten) {
    const test::TempDir folder;
    const std::string text = std::string(100'000, 'a') + '\0' + "\r\n";
    replace_file(folder / "new", text);
    EXPECT_TRUE(read_file(folder / "new") == text);
    EXPECT_EQ(facts(folder / "new").st_mode & 07777, 0644u);
    replace_file(folder / "new", "");
    EXPECT_EQ(read_file(folder / "new"), "");
    EXPECT_FALSE(read_file("/proc/self/status").empty()) << "a file that claims to be empty";
}

TEST(File, ReplacesKeepingOwnerModeAndLinks) {
    const test::TempDir folder;
    fs::create_directory(folder / "conf");
    replace_file(folder / "conf/real", "old", 0640);
    const bool may_give_away = geteuid() == 0;
    EXPECT_EQ(
        chown((folder / "conf/real").c_str(), may_give_away ? 12 : -1, may_give_away ? 34 : -1), 0);
    const struct stat before = facts(folder / "conf/real");
    fs::create_symlink("real", folder / "conf/link");
    fs::create_symlink("conf/link", folder / "link");

    replace_file(folder / "link", "new");

    EXPECT_TRUE(fs::is_symlink(folder / "link"));
    EXPECT_TRUE(fs::is_symlink(folder / "conf/link"));
    EXPECT_EQ(read_file(folder / "conf/real"), "new");
    const struct stat after = facts(folder / "conf/real");
    EXPECT_EQ(after.st_mode, before.st_mode);
    EXPECT_EQ(after.st_uid, before.st_uid);
    EXPECT_EQ(after.st_gid, before.st_gid);

    fs::create_symlink("conf/yet to come", folder / "early");
    replace_file(folder / "early", "here");
    EXPECT_EQ(read_file(folder / "conf/yet to come"), "here");
}

TEST(File, LeavesTheOldFileWhenTheNewOneDoesNotFit) {
    const test::TempDir folder;
    replace_file(folder / "file", "old");
    rlimit before{};
    getrlimit(RLIMIT_FSIZE, &before);
    const auto handler = std::signal(SIGXFSZ, SIG_IGN);
    const rlimit small{1000, before.rlim_max};
    setrlimit(RLIMIT_FSIZE, &small);
    const std::string error =
        fault_of([&] { replace_file(folder / "file", std::string(5000, 'x')); });
    setrlimit(RLIMIT_FSIZE, &before);
    std::signal(SIGXFSZ, handler);

    EXPECT_EQ(error, "File too large (os error 27)");
    EXPECT_EQ(read_file(folder / "file"), "old");
    EXPECT_EQ(entries(folder.path()), 1u) << "nothing is left beside it";
}

TEST(File, SaysWhatIsWrong) {
    const test::TempDir folder;
    fs::create_directory(folder / "folder");
    fs::create_symlink("loop", folder / "loop");
    struct Case {
        const char* name;
        const char* reading;
        const char* replacing;
    };
    for (const Case& c : {
             Case{"folder", "Is a directory (os error 21)", "Is a directory (os error 21)"},
             Case{"no/file", "No such file or directory (os error 2)",
                  "No such file or directory (os error 2)"},
             Case{"loop", "Too many levels of symbolic links (os error 40)",
                  "Too many levels of symbolic links (os error 40)"},
         }) {
        EXPECT_EQ(fault_of([&] { read_file(folder / c.name); }), c.reading);
        EXPECT_EQ(fault_of([&] { replace_file(folder / c.name, "x"); }), c.replacing);
    }

    ASSERT_EQ(mkfifo((folder / "pipe").c_str(), 0600), 0);
    EXPECT_EQ(fault_of([&] { replace_file(folder / "pipe", "x"); }),
              "Invalid argument (os error 22)");
    EXPECT_TRUE(fs::is_fifo(folder / "pipe"));
    EXPECT_EQ(entries(folder.path()), 3u) << "nothing is left beside them";
}

TEST(File, ExpandsOnlyTheOwnHome) {
    const std::string home = std::getenv("HOME") ? std::getenv("HOME") : "";
    setenv("HOME", "/home/bot", 1);
    EXPECT_EQ(expand_home("~/logs/games.log"), "/home/bot/logs/games.log");
    EXPECT_EQ(expand_home("~root/x"), "~root/x");
    EXPECT_EQ(expand_home("/a/~/b"), "/a/~/b");
    unsetenv("HOME");
    setenv("USERPROFILE", "/users/bot", 1);
    EXPECT_EQ(expand_home("~/x"), "/users/bot/x");
    unsetenv("USERPROFILE");
    setenv("HOME", home.c_str(), 1);
}

}  // namespace
}  // namespace qv
