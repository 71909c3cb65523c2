#include "net/routes.h"

#include <gtest/gtest.h>

namespace qv::net {
namespace {

TEST(Routes, match_the_most_specific_pattern) {
    Routes routes;
    const char* const table[][2] = {{"GET", "/players/:id"},
                                    {"GET", "/players/:id/notes"},
                                    {"GET", "/players/online"},
                                    {"PUT", "/players/:id"},
                                    {"GET", "/:kind/online/all"}};
    for (const auto& [method, pattern] : table) routes.add(method, pattern);

    struct Case {
        const char* method;
        const char* path;
        std::size_t route;
        const char* allowed = "";
    };
    for (const Case& each : std::initializer_list<Case>{
             {"GET", "/players/7", 0},
             {"GET", "/players/online", 2},
             {"PUT", "/players/online", 3},
             {"GET", "/players/online/notes", 1},  // "online" leads nowhere here
             {"GET", "/players/online/all", 4},
             {"POST", "/players/7", Routes::none, "GET, PUT"},
             {"GET", "/players", Routes::none},
             {"GET", "/players/", Routes::none},
             {"GET", "/players/7/", Routes::none},
             {"GET", "players/7", Routes::none},
             {"GET", "", Routes::none}}) {
        const Routes::Match match = routes.find(each.method, each.path);
        EXPECT_EQ(match.route, each.route) << each.method << " " << each.path;
        EXPECT_EQ(match.allowed_methods, each.allowed) << each.method << " " << each.path;
    }
}

TEST(Routes, decode_path_parameters) {
    Routes routes;
    routes.add("GET", "/maps/:name/:id");
    const auto values = [&](std::string_view path) { return routes.find("GET", path).values; };

    EXPECT_EQ(values("/maps/ut4%5fcasa%2F1+/5").text("name"), "ut4_casa/1+");
    EXPECT_EQ(values("/maps/100%/5").text("name"), "100%");
    EXPECT_EQ(values("/maps/a/-9223372036854775808").integer("id"), INT64_MIN);
    for (const char* const id : {"5x", "9223372036854775808", "1.0", "%20"}) {
        EXPECT_THROW(values(std::string("/maps/a/") + id).integer("id"), RequestError) << id;
    }
    EXPECT_THROW(values("/maps/%ff/5").text("name"), RequestError);
}

}  // namespace
}  // namespace qv::net
