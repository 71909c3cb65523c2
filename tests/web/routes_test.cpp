#include <gtest/gtest.h>

#include <set>
#include <string>

#include "base/text.h"
#include "web_app.h"

namespace qv::web {
namespace {

const std::set<std::string> public_routes = {
    "POST /auth/login",        "POST /bug-reports",  "GET /setup/status",
    "POST /setup/complete",    "POST /setup/browse", "POST /setup/scan-configs",
    "POST /setup/analyze-cfg", "POST /pairing/pair", "GET /version",
};

std::string route_name(const Route& route) {
    return fmt::format("{} {}", route.method, route.path);
}

std::string sample_path(const Route& route) {
    std::vector<std::string> segments;
    for (const std::string_view segment : split(route.path, '/')) {
        segments.emplace_back(segment.starts_with(':') ? "1" : segment);
    }
    return "/api/v1" + join(segments, "/");
}

TEST(Routes, require_a_token_unless_listed_as_public) {
    const WebApp app;
    for (const Route& route : all_routes()) {
        const Response response =
            app.send(std::string(route.method), sample_path(route), "{broken");
        EXPECT_EQ(response.status == 401, !public_routes.contains(route_name(route)))
            << route_name(route) << " answered " << response.status;
    }
}

TEST(Routes, for_administrators_refuse_other_roles) {
    WebApp app;
    app.as("viewer");
    for (const Route& route : all_routes()) {
        if (route.guard != Guard::AdminOnly) continue;
        EXPECT_EQ(app.send(std::string(route.method), sample_path(route), "{broken").status, 403)
            << route_name(route);
    }
}

TEST(Routes, are_declared_once) {
    std::set<std::string> seen;
    for (const Route& route : all_routes()) {
        EXPECT_TRUE(seen.insert(fmt::format("{} {}", route.method, sample_path(route))).second)
            << route_name(route);
    }
}

}  // namespace
}  // namespace qv::web
