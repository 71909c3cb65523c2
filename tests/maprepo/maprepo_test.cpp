#include <gmock/gmock.h>

#include <atomic>
#include <limits>

#include "base/log.h"
#include "maprepo/listing.h"
#include "maprepo/refresh.h"
#include "net/http_server.h"
#include "storage/create_storage.h"
#include "support/eventually.h"

namespace qv::maprepo {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::FieldsAre;
using testing::HasSubstr;

TEST(Listing, reads_sizes) {
    const std::pair<std::string_view, std::optional<std::int64_t>> cases[] = {
        {"123", 123},
        {" 1.5K ", 1536},
        {"0.1k", 102},
        {"2G", 2147483648},
        {"7B", 7},
        {"-", {}},
        {"", {}},
        {"M", {}},
        {"1.2.3", {}},
        {".", {}},
        {"99999999999G", std::numeric_limits<std::int64_t>::max()},
    };
    for (const auto& [text, size] : cases) EXPECT_EQ(parse_size(text), size) << text;
}

TEST(Listing, reads_links_to_files_of_the_directory) {
    const std::string page =
        "<title>caf\xE9</title>\n"
        R"(<a href="a.pk3">a.pk3</a>   2024-05-01 12:00  1.5M
<A HREF="B.PK3" class="x">B</A> 1-May-2024 12:00 -
<a href="c.pk3">c</a> 2024-05-01 12:00
<td><a href="d.pk3">d</a></td><td>2024-05-01 12:00</td><td>3K</td>
<a href="sub/e.pk3">e</a> <a href="f.pk3?x">f</a> <a href='g.pk3'>g</a> <a href="..\h.pk3">h</a>
<a class="x" href="i.pk3">i</a> <a href="j.pk3"><img></a> <a href="k.zip">k</a>)";
    std::vector<std::string> entries;
    for (const MapRepoEntry& entry : parse_listing(page, "http://r/", now())) {
        entries.push_back(fmt::format("{}|{}|{}|{}", entry.filename, entry.mtime.value_or("none"),
                                      entry.size.value_or(-1), entry.source_url));
    }
    EXPECT_THAT(entries,
                ElementsAre("a.pk3|2024-05-01 12:00|1572864|http://r/a.pk3",
                            "B.PK3|1-May-2024 12:00|-1|http://r/B.PK3",
                            "c.pk3|none|-1|http://r/c.pk3", "d.pk3|none|-1|http://r/d.pk3"));
}

TEST(Listing, ends_on_a_large_page_of_unclosed_tags) {
    std::string page;
    while (page.size() < 8'000'000) page += R"(<a href="x.pk3" )";
    EXPECT_THAT(parse_listing(page + "><b>", "http://r/", now()), testing::IsEmpty());
}

class Refresh : public testing::Test {
protected:
    Refresh() {
        MapRepoEntry old;
        old.filename = "old.pk3";
        old.last_seen_at = now() - 1h;
        storage->upsert_map_repo_entries({old});
    }

    net::Response answer(const net::Request& request) {
        ++requests;
        const std::string link = R"(<a href="both.pk3">x</a>)";
        if (request.path == "/one/") return net::Response::text(200, link + link);
        if (request.path == "/two/")
            return net::Response::text(200, link + R"(<a href="two.pk3">x</a>)");
        if (request.path == "/large/")
            return net::Response::text(200, link + std::string(16 << 20, ' '));
        if (request.path == "/complex/") {
            return net::Response::text(
                200, link + "<a href=\"" + std::string(4 << 20, '.') + "\">x</a>");
        }
        return net::Response::text(404, "");
    }
    std::string url(std::string_view path) const {
        return fmt::format("http://127.0.0.1:{}/{}", repository.port(), path);
    }

    std::atomic<int> requests = 0;
    net::HttpServer repository{{.name = "repository", .address = "127.0.0.1:0"},
                               [this](const net::Request& request) { return answer(request); }};
    std::unique_ptr<Storage> storage = create_storage("sqlite://:memory:");
};

TEST_F(Refresh, prefers_the_first_source_and_prunes_what_none_lists) {
    const log::Capture log;
    EXPECT_THAT(refresh_all(*storage, {url("gone"), url("one"), url("two/")}),
                FieldsAre(2, 1, 2, 1));
    EXPECT_EQ(found(storage->get_map_repo_entry("both.pk3")).source_url, url("one/both.pk3"));
    EXPECT_EQ(found(storage->get_map_repo_entry("two.pk3")).source_url, url("two/two.pk3"));
    EXPECT_FALSE(storage->get_map_repo_entry("old.pk3"));
    EXPECT_THAT(log.text(), HasSubstr("HTTP 404 Not Found fetching " + url("gone/")));
}

TEST_F(Refresh, keeps_the_catalog_when_every_source_fails) {
    EXPECT_THAT(refresh_all(*storage, {url("gone"), url("large"), url("complex"), "no url"}),
                FieldsAre(0, 4, 0, 0));
    EXPECT_TRUE(storage->get_map_repo_entry("old.pk3"));
}

TEST_F(Refresh, repeats_unless_the_interval_is_zero) {
    spawn_refresher(*storage, {url("one")}, 0s, 0s).join();
    EXPECT_EQ(requests, 1);

    const std::jthread refresher = spawn_refresher(*storage, {url("one")}, 5ms, 0s);
    EXPECT_TRUE(test::eventually([&] { return requests >= 4; }));
}

}  // namespace
}  // namespace qv::maprepo
