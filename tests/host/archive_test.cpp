#include "host/archive.h"

#include <gmock/gmock.h>

#include "base/directory.h"
#include "base/file.h"
#include "support/game_host.h"
#include "support/temp_dir.h"

namespace qv::host {
namespace {

namespace fs = std::filesystem;
using Entries = std::vector<test::ArchiveEntry>;
using enum test::ArchiveEntry::Type;
using enum ArchiveFormat;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::ThrowsMessage;

class Archive : public testing::Test {
protected:
    void extract(ArchiveFormat format, const Entries& entries) {
        replace_file(file, format == Zip ? zip_archive(entries) : tar_gz_archive(entries));
        validate_archive(file, format);
        extract_archive(file, target, format);
    }

    const test::TempDir root;
    const fs::path file = root / "archive";
    const fs::path target = root / "game";
};

TEST_F(Archive, drops_the_top_level_directory) {
    const std::tuple<ArchiveFormat, Entries, std::vector<std::string>> cases[] = {
        {Zip, {{"Game/", "", Directory}, {"Game/q3ut4/ü.pk3"}}, {"q3ut4", "q3ut4/ü.pk3"}},
        {Zip, {{"a/x"}, {"b"}}, {"a", "a/x", "b"}},
        {Zip, {{"only"}}, {"only"}},
        {TarGz, {{"a/x"}, {"b/y"}, {"c"}}, {"x", "y"}},
    };
    for (const auto& [format, entries, tree] : cases) {
        fs::remove_all(target);
        extract(format, entries);
        EXPECT_EQ(test::list_tree(target), tree);
    }
}

TEST_F(Archive, keeps_content_and_permissions_except_set_user_id) {
    const std::string content(700'000, 'x');
    for (const ArchiveFormat format : {Zip, TarGz}) {
        extract(format, {{"g/run", content, File, 06755}});
        EXPECT_EQ(read_file(target / "run"), content);
        EXPECT_EQ(test::file_mode(target / "run"), 0755u);
    }
}

TEST_F(Archive, creates_links_only_from_a_tar_archive) {
    extract(TarGz, {{"g/a", "text"}, {"g/soft", "a", Symlink}, {"g/hard", "g/a", HardLink}});
    EXPECT_EQ(fs::read_symlink(target / "soft"), "a");
    EXPECT_TRUE(fs::equivalent(target / "hard", target / "a"));

    extract(Zip, {{"g/soft", "/etc/passwd", Symlink}});
    EXPECT_FALSE(fs::is_symlink(target / "soft"));
    EXPECT_EQ(read_file(target / "soft"), "/etc/passwd");
}

TEST_F(Archive, writes_nothing_when_an_entry_leaves_the_directory) {
    const std::pair<ArchiveFormat, test::ArchiveEntry> cases[] = {
        {Zip, {"g/../../escaped"}},
        {Zip, {"../escaped"}},
        {Zip, {root / "escaped"}},
        {TarGz, {"g/../escaped"}},
        {TarGz, {root / "escaped"}},
        {TarGz, {"g/link", "..", Symlink}},
        {TarGz, {"g/link", root.path(), Symlink}},
        {TarGz, {"g/link", "g/../archive", HardLink}},
    };
    for (const auto& row : cases) {
        EXPECT_THAT([&] { extract(row.first, {{"g/first"}, row.second}); },
                    ThrowsMessage<BadArchive>(HasSubstr("traversal detected: " + row.second.name)));
        EXPECT_THAT(test::list_tree(root.path()), ElementsAre("archive"));
    }
}

TEST_F(Archive, does_not_write_through_links_in_the_directory) {
    create_directory_tree(target);
    replace_file(root / "victim", "unchanged");
    fs::create_symlink(root / "victim", target / "file");
    fs::create_symlink(root.path(), target / "directory");

    extract(Zip, {{"g/file", "new"}});
    EXPECT_THROW(extract(Zip, {{"g/directory/victim", "new"}}), Error);
    EXPECT_EQ(read_file(target / "file"), "new");
    EXPECT_EQ(read_file(root / "victim"), "unchanged");
}

TEST_F(Archive, keeps_the_texts_that_an_owner_may_have_edited) {
    const auto entries = [](const std::string& content) {
        return Entries{
            {"g/server.cfg", content}, {"g/mapcycle.txt", content}, {"g/a.pk3", content}};
    };
    extract(Zip, entries("first"));
    extract(Zip, entries("second"));
    EXPECT_EQ(read_file(target / "server.cfg"), "first");
    EXPECT_EQ(read_file(target / "mapcycle.txt"), "first");
    EXPECT_EQ(read_file(target / "a.pk3"), "second");
}

TEST_F(Archive, damaged_data_replaces_no_file) {
    create_directory_tree(target);
    std::string bytes = test::zip_archive({{"g/a", std::string(100'000, 'a')}});
    bytes[120] ^= 0x55;
    replace_file(file, bytes);
    replace_file(target / "a", "old");
    EXPECT_THROW(extract_archive(file, target, Zip), BadArchive);
    EXPECT_EQ(read_file(target / "a"), "old");
    EXPECT_THAT(test::list_tree(target), ElementsAre("a"));
}

TEST_F(Archive, checks_the_signature) {
    const std::tuple<const char*, ArchiveFormat, const char*> cases[] = {
        {"PK\3", Zip, "read magic failed"},
        {"\x1f\x8b\x08\x01", Zip, "Not a zip archive (magic=1f8b0801)"},
        {"<html>", TarGz, "Not a gzip archive (magic=3c68)"},
    };
    for (const auto& row : cases) {
        replace_file(file, std::get<0>(row));
        EXPECT_THAT([&] { validate_archive(file, std::get<1>(row)); },
                    ThrowsMessage<Error>(HasSubstr(std::get<2>(row))));
    }
}

}  // namespace
}  // namespace qv::host
