#include "gamefiles/paths.h"

#include <gmock/gmock.h>

#include "base/error.h"
#include "base/file.h"
#include "support/temp_dir.h"

namespace qv::gamefiles {
namespace {

namespace fs = std::filesystem;
using namespace std::string_literals;

TEST(Paths, restriction_holds_on_the_resolved_path) {
    const test::TempDir root;
    fs::create_directories(root / "game/sub");
    fs::create_directories(root / "game2");
    replace_file(root / "secret.cfg", "");
    fs::create_symlink("../secret.cfg", root / "game/out.cfg");
    fs::create_symlink("../absent.cfg", root / "game/dangling.cfg");
    fs::create_symlink("sub/absent.cfg", root / "game/inside.cfg");
    fs::create_symlink("loop", root / "game/loop");
    fs::create_symlink("game", root / "alias");

    const std::pair<std::string, bool> cases[] = {
        {"game", true},
        {"game/sub/", true},
        {"game/new/deeper/x.cfg", true},
        {"game/inside.cfg", true},
        {"alias/sub/../x.cfg", true},
        {"game2/x.cfg", false},
        {"game/../secret.cfg", false},
        {"game/out.cfg", false},
        {"game/dangling.cfg", false},
        {"game/missing/../out.cfg", false},
        {"game/loop", false},
        {"game/x\0.cfg"s, false},
    };
    for (const auto& [path, inside] : cases) {
        EXPECT_EQ(is_within(root / path, root / "game"), inside) << path;
        EXPECT_EQ(is_within(root / path, root / "alias/"), inside) << path;
    }
}

TEST(Paths, resolve_path_needs_an_existing_path_without_nul) {
    const test::TempDir root;
    EXPECT_EQ(resolve_path(root / "."), fs::canonical(root.path()));
    EXPECT_THROW(resolve_path(root / "absent"), Error);
    EXPECT_THROW(resolve_path("/\0x"s), Error);
}

TEST(Paths, only_a_final_lower_case_cfg_counts) {
    EXPECT_TRUE(has_cfg_extension("dir/server.cfg"));
    for (const auto& path : {""s, ".cfg"s, "a.CFG"s, "a.cfg.bak"s, "/etc/passwd\0.cfg"s}) {
        EXPECT_FALSE(has_cfg_extension(path)) << path;
    }
}

TEST(Paths, game_directory_is_the_parent_of_the_log) {
    EXPECT_EQ(game_dir_from_log("/srv/q3ut4/games.log"), fs::path("/srv/q3ut4"));
    EXPECT_EQ(game_dir_from_log("games.log"), fs::path());
    EXPECT_FALSE(game_dir_from_log("/"));
    EXPECT_FALSE(game_dir_from_log(""));
    EXPECT_FALSE(game_dir_from_log(std::nullopt));
}

}  // namespace
}  // namespace qv::gamefiles
