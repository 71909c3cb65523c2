#include "gamefiles/map_download.h"

#include <gmock/gmock.h>

#include <atomic>

#include "base/error.h"
#include "base/file.h"
#include "net/http_server.h"
#include "support/temp_dir.h"

namespace qv::gamefiles {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::StartsWith;

class MapDownloadTest : public testing::Test {
protected:
    std::string url(std::string_view path, std::string_view host = "127.0.0.1") const {
        return fmt::format("http://{}:{}{}", host, repository_.port(), path);
    }

    MapDownload download_of(std::string source) const {
        return {.url = std::move(source),
                .filename = "ut4_new.pk3",
                .allowed_hosts = {"not a URL", url("/")},
                .download_dir = directory_.path(),
                .size_limit = 7};
    }

    static std::string error_of(const MapDownload& download) try {
        return "downloaded " + download_map_pk3(download).path;
    } catch (const Error& error) {
        return error.what();
    }

    std::vector<std::string> files() const {
        std::vector<std::string> names;
        for (const auto& entry : std::filesystem::directory_iterator(directory_.path())) {
            names.push_back(entry.path().filename());
        }
        return names;
    }

    net::Response serve(const net::Request& request) {
        ++requests_;
        const std::string& path = request.path;
        if (path == "/redirect") return {302, "text/plain", "", {{"Location", request.query}}};
        if (path == "/page") return {200, "Text/HTML; charset=UTF-8", "<html>"};
        if (path == "/large") return {200, "application/zip", "12345678"};
        if (path == "/race") replace_file(directory_ / "ut4_new.pk3", "first");
        if (path == "/missing") return net::Response::text(404, "no");
        return {200, "application/zip", "archive"};
    }

    test::TempDir directory_;
    std::atomic<int> requests_ = 0;
    net::HttpServer repository_{{.name = "maps", .address = "127.0.0.1:0"},
                                [this](const net::Request& request) { return serve(request); }};
};

TEST_F(MapDownloadTest, follows_a_redirect_into_the_first_writable_directory) {
    MapDownload download = download_of(url("/redirect?/map"));
    download.download_dir = directory_ / "missing";
    download.game_log = directory_ / "games.log";

    const sync::response::MapDownloaded map = download_map_pk3(download);

    EXPECT_EQ(map.path, directory_ / "ut4_new.pk3");
    EXPECT_EQ(map.size, 7U);
    EXPECT_EQ(read_file(map.path), "archive");
    EXPECT_THAT(files(), ElementsAre("ut4_new.pk3"));
}

TEST_F(MapDownloadTest, refuses_bad_sources_and_leaves_no_file) {
    const std::pair<std::string, std::string> cases[] = {
        {"no url", "Invalid download URL: "},
        {"file:///etc/passwd", "Download URL has no host"},
        {"http://maps.invalid/a.pk3", "Download URL scheme must be https (got http)"},
        {"https://maps.invalid/a.pk3", "Download host 'maps.invalid' not in allowlist"},
        {url("/redirect?" + url("/map", "localhost")),
         "Download host 'localhost' not in allowlist"},
        {url("/redirect?http://maps.invalid/"), "Download URL scheme must be https (got http)"},
        {url("/missing"), "HTTP 404 Not Found downloading " + url("/missing")},
        {url("/page"), "Unexpected content-type: text/html; charset=utf-8"},
        {url("/large"), "File too large (8 bytes)"},
        {"http://127.0.0.1:1/map", "HTTP request failed: "},
    };
    for (const auto& [source, message] : cases) {
        EXPECT_THAT(error_of(download_of(source)), StartsWith(message)) << source;
        EXPECT_THAT(files(), IsEmpty()) << source;
    }
}

TEST_F(MapDownloadTest, refuses_unsafe_file_names_before_any_request) {
    for (const std::string name : {"", ".pk3", "../a.pk3", "a b.pk3", "a.PK3", "a.pk3\n"}) {
        MapDownload download = download_of(url("/map"));
        download.filename = name;
        EXPECT_EQ(error_of(download), "Invalid filename: " + name);
    }
    EXPECT_EQ(requests_, 0);
}

TEST_F(MapDownloadTest, never_replaces_a_file_even_one_that_appears_meanwhile) {
    for (const std::string_view path : {"/race", "/map"}) {
        EXPECT_EQ(error_of(download_of(url(path))), "ut4_new.pk3 already exists on server");
        EXPECT_EQ(read_file(directory_ / "ut4_new.pk3"), "first");
        EXPECT_THAT(files(), ElementsAre("ut4_new.pk3"));
    }
    EXPECT_EQ(requests_, 1);
}

TEST_F(MapDownloadTest, names_each_directory_that_it_tried_once) {
    MapDownload download = download_of(url("/map"));
    download.download_dir = "/nonexistent/q3ut4/";
    download.game_log = "/nonexistent/q3ut4/games.log";
    EXPECT_THAT(error_of(download), StartsWith("No writable q3ut4 directory found. Tried: "
                                               "/nonexistent/q3ut4 (missing). Set `map_repo"));

    download.download_dir = " ";
    download.game_log.reset();
    EXPECT_THAT(error_of(download), StartsWith("Cannot determine game server directory"));
}

}  // namespace
}  // namespace qv::gamefiles
