#include "gamefiles/browse.h"

#include <gmock/gmock.h>

#include "base/error.h"
#include "base/file.h"
#include "support/temp_dir.h"

namespace qv::gamefiles {
namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;

void create_files(const fs::path& root, std::initializer_list<std::string_view> names) {
    for (const std::string_view name : names) {
        fs::create_directories((root / name).parent_path());
        replace_file(root / name, "abc");
    }
}

TEST(BrowseDirectory, lists_directories_before_cfg_files) {
    const test::TempDir home;
    create_files(home.path(), {"Zeta/x", "alpha/x", "maps.cfg/x", ".q3a/x", "b.cfg", "A.cfg",
                               ".hidden.cfg", "server.CFG", "notes.txt"});
    fs::create_directory_symlink("/etc", home / "link");

    std::vector<std::string> names;
    for (const auto& entry : browse_directory(home.path())) {
        names.push_back(entry.name + (entry.is_dir ? "/" : ":" + std::to_string(entry.size)));
    }
    EXPECT_THAT(names, ElementsAre("alpha/", "maps.cfg/", "Zeta/", "A.cfg:3", "b.cfg:3"));
    EXPECT_THROW(browse_directory(home / "b.cfg"), Error);
}

TEST(ScanConfigFiles, searches_each_game_directory_once_and_one_level_deep) {
    const test::TempDir home;
    create_files(home.path(), {".q3a/q3ut4/server.cfg", "servers/q3ut4/b.cfg", "q3ut4/a.cfg",
                               "q3ut4/old/c.cfg", "q3ut4/dir.cfg/x", "q3ut4/d.txt", "other/e.cfg"});

    std::vector<std::string> found;
    for (const auto& file : scan_config_files(home.path()).files) {
        if (!file.path.starts_with(home.path().string())) continue;  // installed system-wide
        found.push_back(fs::relative(file.path, home.path()));
        EXPECT_THAT(file.modified.value_or(""), testing::EndsWith("+00:00"));
    }
    EXPECT_THAT(found, ElementsAre(".q3a/q3ut4/server.cfg", "q3ut4/a.cfg", "servers/q3ut4/b.cfg"));
}

}  // namespace
}  // namespace qv::gamefiles
