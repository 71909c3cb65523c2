#include "host/game_download.h"

#include <gmock/gmock.h>

#include <thread>

#include "base/directory.h"
#include "base/file.h"
#include "host/install_layout.h"
#include "support/environment.h"
#include "support/game_host.h"
#include "support/temp_dir.h"

namespace qv::host {
namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::ThrowsMessage;

class GameDownload : public testing::Test {
protected:
    void fetch(const std::vector<std::string>& paths, const std::optional<fs::path>& cache_dir) {
        std::vector<UrtMirror> mirrors;
        for (const std::string& path : paths) mirrors.push_back({server.url(path), 100});
        download_and_extract_game(mirrors, install, cache_dir);
    }

    const test::TempDir root;
    const fs::path install = root / "game";
    const fs::path cache = root / "cache";
    const test::StaticServer server{{{"/game.zip", test::game_archive()},
                                     {"/short.zip", "<html>"},
                                     {"/page.zip", std::string(200, '<')},
                                     {"/other.zip", test::zip_archive({{"g/readme"}})}}};
};

TEST_F(GameDownload, uses_the_next_mirror_and_leaves_no_temporary_file) {
    const test::ScopedEnvironment variable("TMPDIR", root / "too small");
    fetch({"/page.zip", "/game.zip", "/unused.zip"}, std::nullopt);

    EXPECT_TRUE(has_game_files(install));
    EXPECT_THAT(test::list_tree(install),
                ElementsAre("Quake3-UrT-Ded.x86_64", "q3ut4", "q3ut4/zUrT43_001.pk3"));
    EXPECT_EQ(server.requests().back(), "GET /game.zip");
}

TEST_F(GameDownload, lists_the_failure_of_every_mirror) {
    const std::string expected = fmt::format(
        "All 4 UrT 4.3 download mirrors failed:\n"
        "  - {0}missing.zip: HEAD probe returned HTTP 404 Not Found\n"
        "  - {0}short.zip: Downloaded 6 bytes, expected >= 100 — possibly an error page\n"
        "  - {0}page.zip: Not a zip archive (magic=3c3c3c3c)\n"
        "  - {0}other.zip: Extraction produced no q3ut4/ directory under {1}\n"
        "To install the game by hand, see \"Supplying the game\" in docs/operating.md",
        server.url("/"), install.string());
    EXPECT_THAT([&] { fetch({"/missing.zip", "/short.zip", "/page.zip", "/other.zip"}, cache); },
                ThrowsMessage<Error>(testing::StrEq(expected)));
    EXPECT_THAT(test::list_tree(cache), IsEmpty());
}

TEST_F(GameDownload, reuses_the_cached_archive_without_a_request) {
    create_directory_tree(cache);
    replace_file(cache / "game.zip", "too short");
    replace_file(cache / "urt43_dl_abandoned", "");
    fetch({"/game.zip"}, cache);
    fs::remove_all(install);
    fetch({"/game.zip"}, cache);

    EXPECT_TRUE(has_game_files(install));
    EXPECT_THAT(server.requests(), ElementsAre("HEAD /game.zip", "GET /game.zip"));
    EXPECT_THAT(test::list_tree(cache), ElementsAre("game.zip"));
}

TEST_F(GameDownload, says_why_a_supplied_archive_is_rejected) {
    const struct {
        std::string content, reason;
        bool is_kept;
    } cases[] = {
        {"PK\3\4", "rejected: it has 4 bytes, expected >= 100\n", true},
        {std::string(200, '<'), "rejected: Not a zip archive", true},
        {test::game_archive().substr(0, 200), "rejected and deleted: ZipArchive::new fail", false},
    };
    fetch({"/game.zip"}, cache);
    const fs::path archive = cache / "game.zip";
    for (const auto& each : cases) {
        replace_file(archive, each.content);
        EXPECT_THAT([&] { fetch({"/missing/game.zip"}, cache); },
                    ThrowsMessage<Error>(testing::StartsWith(
                        fmt::format("The archive {} was {}", archive.string(), each.reason))));
        EXPECT_EQ(path_exists(archive), each.is_kept) << each.reason;
        EXPECT_TRUE(has_game_files(install)) << each.reason;

        replace_file(archive, each.content);
        fetch({"/game.zip"}, cache);
        EXPECT_EQ(read_file(archive), test::game_archive());
    }
}

TEST_F(GameDownload, makes_the_executable_executable) {
    create_directory_tree(cache);
    replace_file(cache / "game.zip",
                 test::zip_archive({{"g/Quake3-UrT-Ded.x86_64"}, {"g/q3ut4/zUrT43_001.pk3"}}));
    fetch({"/game.zip"}, cache);
    EXPECT_EQ(test::file_mode(install / "Quake3-UrT-Ded.x86_64"), 0755u);
}

TEST_F(GameDownload, two_installations_into_one_directory_do_not_mix_their_files) {
    std::vector<test::ArchiveEntry> files;
    for (int number = 0; number < 500; ++number)
        files.push_back({fmt::format("g/q3ut4/{}", number)});
    create_directory_tree(cache);
    replace_file(cache / "game.zip", test::zip_archive(files));
    const std::jthread other([&] { EXPECT_NO_THROW(fetch({"/game.zip"}, cache)); });
    EXPECT_NO_THROW(fetch({"/game.zip"}, cache));
}

TEST_F(GameDownload, a_half_unpacked_game_is_not_installed) {
    create_directory_tree(install / "q3ut4/zUrT43_001.pk3");  // in the way of a file
    EXPECT_THAT([&] { fetch({"/game.zip"}, cache); },
                ThrowsMessage<Error>(HasSubstr("/game/q3ut4/zUrT43_001.pk3: create file failed")));
    EXPECT_THAT([&] { fetch({"/game.zip"}, cache); },
                ThrowsMessage<Error>(testing::Not(HasSubstr("mirrors"))));
    EXPECT_FALSE(has_game_files(install));
    EXPECT_TRUE(path_exists(cache / "game.zip")) << "the archive itself was valid";
}

}  // namespace
}  // namespace qv::host
