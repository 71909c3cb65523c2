#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <vector>

#include "base/file.h"
#include "support/paths.h"
#include "web/router.h"

namespace qv::web {
namespace {

std::string route_reference() {
    std::vector<Route> routes(all_routes().begin(), all_routes().end());
    std::ranges::stable_sort(routes, {}, &Route::path);

    std::string table = "| Method | Path | Guard | Purpose |\n|---|---|---|---|\n";
    for (const Route& route : routes) {
        const char* guard = route.guard == Guard::Anyone     ? "public"
                            : route.guard == Guard::AuthUser ? "user"
                                                             : "admin";
        table += fmt::format("| {} | `{}` | {} | {} |\n", route.method, route.path, guard,
                             route.purpose);
    }
    return table;
}

TEST(ApiReference, matches_the_route_tables) {
    const std::string path = test::source_dir() + "/docs/api.md";
    const std::string document = read_file(path);
    const std::string_view marker = "<!-- Generated from the route tables. -->\n\n";
    const std::size_t start = document.find(marker);
    ASSERT_NE(start, std::string::npos);

    const std::string expected = document.substr(0, start + marker.size()) + route_reference();
    if (std::getenv("QV_UPDATE_DOCS") != nullptr) replace_file(path, expected);
    EXPECT_TRUE(read_file(path) == expected)
        << "docs/api.md is out of date; run this test with QV_UPDATE_DOCS=1";
}

}  // namespace
}  // namespace qv::web
