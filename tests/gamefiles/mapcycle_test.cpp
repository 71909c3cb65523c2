#include "gamefiles/mapcycle.h"

#include <gmock/gmock.h>

#include "base/file.h"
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

TEST(Mapcycle, lists_the_maps_without_comments_and_settings) {
    const std::pair<std::string, std::vector<std::string>> cases[] = {
        {"// a {\n# b {\n\nut4_a\n  ut4_b second\nut4_a", {"ut4_a", "ut4_b", "ut4_a"}},
        {"ut4_a\n{\n  g_gametype \"7\"\n}\nut4_b", {"ut4_a", "ut4_b"}},
        {"ut4_a {\n g_gear 0 }\nut4_b{ g_gear 0 }", {"ut4_a", "ut4_b"}},
        {"ut4_a // {\nut4_b\n{ g_motd \"}//\" } ut4_c", {"ut4_a", "ut4_b", "ut4_c"}},
        {"ut4_a\n{\n// }\n# \"}\"\ng_gear 0\n}\n}\nut4_b", {"ut4_a", "ut4_b"}},
        {"{ g_gear 0 }\nut4_a\n{\ng_gear 0", {"ut4_a"}},
    };
    for (const auto& [text, maps] : cases) {
        EXPECT_EQ(parse_mapcycle(text), maps) << text;
        EXPECT_EQ(parse_mapcycle(replace_all(text, "\n", "\r\n")), maps) << text;
    }
}

TEST(Mapcycle, saving_keeps_the_settings_of_the_maps_that_stay) {
    const std::string old_text =
        "// Weekend\r\n"
        "ut4_a\r\n{\r\n  g_gametype \"3\"\r\n}\r\n"
        "ut4_b { g_gear \"}\" } // day\n"
        "ut4_a\n{\n  // late\n  g_gametype \"7\"\n}\n"
        "ut4_c\n"
        "ut4_d\n{\n  g_gear 0\n";
    const std::string a3 = "ut4_a\n{\n  g_gametype \"3\"\n}\n";
    const std::string a7 = "ut4_a\n{\n  // late\n  g_gametype \"7\"\n}\n";
    const std::string b = "ut4_b { g_gear \"}\" }\n";
    const std::string d = "ut4_d\n{\n  g_gear 0\n\n}\n";
    const std::pair<std::vector<std::string>, std::string> cases[] = {
        {{"ut4_a", "ut4_b", "ut4_a", "ut4_c", "ut4_d"}, a3 + b + a7 + "ut4_c\n" + d},
        {{"ut4_b", "ut4_a", "ut4_c", "ut4_d"}, b + a7 + "ut4_c\n" + d},
        {{"ut4_a", "ut4_b", "ut4_c", "ut4_d"}, a3 + b + "ut4_c\n" + d},
        {{"ut4_b", "ut4_a", "ut4_a", "ut4_a"}, b + a3 + a7 + "ut4_a\n"},
        {{"ut4_d", "ut4_new", "ut4_c"}, d + "ut4_new\nut4_c\n"},
        {{}, "\n"},
    };
    const test::TempDir game;
    for (const auto& [maps, text] : cases) {
        replace_file(game / "mapcycle.txt", old_text);
        write_mapcycle(game / "mapcycle.txt", maps);
        EXPECT_EQ(read_file(game / "mapcycle.txt"), text);
    }
}

TEST(Mapcycle, saving_tells_the_entries_of_one_map_apart_when_others_move) {
    const test::TempDir game;
    replace_file(game / "mapcycle.txt", "ut4_a { first }\nut4_b\nut4_c\nut4_d\nut4_a { last }\n");
    write_mapcycle(game / "mapcycle.txt", {"ut4_b", "ut4_a", "ut4_c", "ut4_d"});
    EXPECT_EQ(read_file(game / "mapcycle.txt"), "ut4_b\nut4_a { first }\nut4_c\nut4_d\n");
}

}  // namespace
}  // namespace qv::gamefiles
