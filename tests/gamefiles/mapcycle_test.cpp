#include "gamefiles/mapcycle.h"

#include <gmock/gmock.h>

#include "base/text.h"
#include "support/temp_dir.h"

namespace qv::gamefiles {
namespace {

TEST(Mapcycle, file_name_stays_below_the_game_directory) {
    const test::TempDir game;
    std::filesystem::create_symlink("/etc/passwd", game / "link.txt");
    const std::pair<std::string, std::string> cases[] = {
        {"ctf.txt^7", "ctf.txt"},
        {"ctf.txt", "ctf.txt"},
        {"cycles/ctf.txt^7", "cycles/ctf.txt"},
        {"^7", "mapcycle.txt"},
        {"", "mapcycle.txt"},
        {"../quorvane.toml^7", "mapcycle.txt"},
        {game / "absolute.txt", "mapcycle.txt"},
        {"link.txt^7", "mapcycle.txt"},
    };
    for (const auto& [value, name] : cases) {
        const auto reply = fmt::format(R"("g_mapcycle" is:"{}" default:"other.txt^7")", value);
        EXPECT_EQ(get_mapcycle_filename(reply, game.path()), name) << value;
    }
    EXPECT_EQ(get_mapcycle_filename("Bad rconpassword.", game.path()), "mapcycle.txt");
}

TEST(Mapcycle, lists_the_first_word_of_each_line) {
    const std::string text =
        "// a\n# b\n\nut4_abbey\n  ut4_turnpike {\n{\ng_gametype 7\n}\nut4_abbey";
    const auto expected =
        testing::ElementsAre("ut4_abbey", "ut4_turnpike", "g_gametype", "ut4_abbey");
    EXPECT_THAT(parse_mapcycle(text), expected);
    EXPECT_THAT(parse_mapcycle(replace_all(text, "\n", "\r\n")), expected);
}

}  // namespace
}  // namespace qv::gamefiles
