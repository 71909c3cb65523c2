#include "gamefiles/game_file.h"

#include <gmock/gmock.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/error.h"
#include "base/file.h"
#include "support/temp_dir.h"
#include "support/unprivileged.h"

namespace qv::gamefiles {
namespace {

namespace fs = std::filesystem;
using namespace std::string_literals;

TEST(GameFile, reads_only_regular_utf8_files) {
    const test::TempDir root;
    replace_file(root / "good.cfg", "set a \"é\"\r\n");
    replace_file(root / "latin1.cfg", "set a \"\xE9\"\n");
    ASSERT_EQ(mkfifo((root / "pipe.cfg").c_str(), 0600), 0);

    EXPECT_EQ(read_game_file(root / "good.cfg"), "set a \"é\"\r\n");
    for (const auto& name : {"latin1.cfg"s, "pipe.cfg"s, "absent.cfg"s, "good.cfg\0x"s, "."s}) {
        EXPECT_THROW(read_game_file(root / name), Error) << name;
    }
}

TEST(GameFile, creates_a_file_only_when_allowed) {
    const test::TempDir root;
    EXPECT_THROW(write_game_file(root / "a.cfg", "x", IfMissing::fail), Error);
    EXPECT_TRUE(fs::is_empty(root.path()));
    write_game_file(root / "a.cfg", "x");
    EXPECT_EQ(read_file(root / "a.cfg"), "x");
}

TEST(GameFile, writes_in_place_in_a_read_only_directory) {
    const test::TempDir root;
    replace_file(root / "server.cfg", "a much longer old text", 0666);
    fs::permissions(root.path(), fs::perms(0555));

    test::run_unprivileged([&] {
        EXPECT_NO_THROW(write_game_file(root / "server.cfg", "new"));
        EXPECT_THROW(write_game_file(root / "other.cfg", "new"), Error);
    });
    fs::permissions(root.path(), fs::perms(0700));
    EXPECT_EQ(read_file(root / "server.cfg"), "new");
}

TEST(GameFile, keeps_the_owner_and_respects_write_protection) {
    const test::TempDir root;
    replace_file(root / "shared.cfg", "old", 0666);
    replace_file(root / "protected.cfg", "old", 0444);
    fs::permissions(root.path(), fs::perms(0777));

    test::run_unprivileged([&] {
        EXPECT_NO_THROW(write_game_file(root / "shared.cfg", "new"));
        EXPECT_THROW(write_game_file(root / "protected.cfg", "new"), Error);
    });
    struct stat status;
    ASSERT_EQ(stat((root / "shared.cfg").c_str(), &status), 0);
    EXPECT_EQ(status.st_uid, geteuid());
    EXPECT_EQ(read_file(root / "shared.cfg"), "new");
    EXPECT_EQ(read_file(root / "protected.cfg"), "old");
}

}  // namespace
}  // namespace qv::gamefiles
