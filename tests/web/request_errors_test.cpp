#include <gtest/gtest.h>

#include "model/accounts.h"
#include "web_app.h"

namespace qv::web {
namespace {

// Every rejection that precedes a handler, in the order of the checks.
TEST(RequestErrors, have_exact_statuses_and_messages) {
    WebApp app;
    const std::string user = app.as("viewer").authorization;
    const std::string admin = app.as("admin").authorization;
    const std::string json = "application/json";
    const std::string no_header = R"({"error":"Missing or invalid Authorization header"})";
    const std::string no_token = R"({"error":"Invalid or expired token"})";

    struct Case {
        std::string method, path, authorization, content_type, body;
        int status;
        std::string text;
    };
    for (const Case& each : std::vector<Case>{
             {"GET", "/api/v1/nothing", "", "", "", 404, R"({"error":"Not found"})"},
             {"GET", "/api/v2/commands", admin, "", "", 404, R"({"error":"Not found"})"},
             {"GET", "/api/v1", "", "", "", 404, R"({"error":"Not found"})"},
             {"POST", "/api/v1/commands", admin, "", "", 405, R"({"error":"Method not allowed"})"},

             {"GET", "/api/v1/commands", "", "", "", 401, no_header},
             {"GET", "/api/v1/commands", "Basic YTpi", "", "", 401, no_header},
             {"GET", "/api/v1/commands", "bearer x", "", "", 401, no_header},
             {"GET", "/api/v1/commands", "Bearer ", "", "", 401, no_token},
             {"GET", "/api/v1/commands", admin + "x", "", "", 401, no_token},
             {"POST", "/api/v1/server/rcon", user, "", "", 403,
              R"({"error":"Admin access required"})"},

             {"PUT", "/api/v1/server/cvar/%ff", admin, "", "", 400,
              "Invalid URL: `name` is not valid UTF-8"},
             {"POST", "/api/v1/server/rcon", admin, "", "{}", 415,
              "Expected request with `Content-Type: application/json`"},
             {"POST", "/api/v1/server/rcon", admin, "text/plain", "{}", 415,
              "Expected request with `Content-Type: application/json`"},
             {"POST", "/api/v1/server/rcon", admin, json, "", 400,
              "Failed to parse the request body as JSON: EOF while parsing a value at line 1 "
              "column 0"},
             {"POST", "/api/v1/server/rcon", admin, json, "{\"command\": \"status\"", 400,
              "Failed to parse the request body as JSON: EOF while parsing an object at line 1 "
              "column 20"},
             {"POST", "/api/v1/auth/login", "", json, R"({"username": "a"})", 422,
              "Failed to deserialize the JSON body into the target type: missing field `password` "
              "at line 1 column 17"},
             {"POST", "/api/v1/auth/login", "", json, R"({"username": 5})", 422,
              "Failed to deserialize the JSON body into the target type: username: invalid type: "
              "integer `5`, expected a string at line 1 column 14"},

             {"POST", "/api/v1/server/rcon", admin, "Application/Problem+JSON; charset=utf-8",
              R"({"command": 5})", 400, R"({"error":"Missing 'command' field"})"},
             {"POST", "/api/v1/server/rcon", admin, json, "[]", 400,
              R"({"error":"Missing 'command' field"})"},
             {"GET", "/api/v1/server/cvar/quit", admin, "", "", 400,
              R"({"error":"Invalid cvar name"})"},
             {"GET", "/api/v1/server/cvar/sv-hostname", admin, "", "", 400,
              R"({"error":"Invalid cvar name"})"},
             {"GET", "/api/v1/server/cvar/" + std::string(65, 'a'), admin, "", "", 400,
              R"({"error":"Invalid cvar name"})"},
             {"PUT", "/api/v1/server/cvar/a.b", admin, json, "{}", 400,
              R"({"error":"Invalid cvar name"})"},
             {"PUT", "/api/v1/server/cvar/g_gravity", admin, json, "{}", 400,
              R"({"error":"Missing 'value' field"})"},
             {"PUT", "/api/v1/server/cvar/g_gravity", admin, json, R"({"value": "a\tb"})", 400,
              R"({"error":"Invalid cvar value"})"},
             {"PUT", "/api/v1/server/cvar/g_gravity", admin, json, R"({"value": "a\"; quit"})", 400,
              R"({"error":"Invalid cvar value"})"},
             {"POST", "/", admin, "", "", 405, "Method not allowed"},
             {"GET", "/ws", admin, "", "", 401, "Unauthorized"},
             {"GET", "/ws?token=" + admin.substr(7) + "x", "", "", "", 401, "Unauthorized"},
         }) {
        app.authorization = each.authorization;
        const Response response = app.send(each.method, each.path, each.body, each.content_type);
        EXPECT_EQ(response.status, each.status) << each.method << " " << each.path;
        EXPECT_EQ(response.body, each.text) << each.method << " " << each.path;
        EXPECT_EQ(response.content_type == json, each.text.starts_with("{")) << each.path;
    }
    EXPECT_TRUE(app.storage->get_audit_log(10, 0).empty());
    EXPECT_TRUE(app.server.commands().empty());
}

TEST(RequestErrors, check_the_token_before_the_body_size) {
    WebApp app;
    net::Request request{.method = "POST", .path = "/api/v1/server/rcon", .body_too_large = true};
    request.headers.push_back({"Content-Type", "application/json"});
    EXPECT_EQ(app.router.handle(request).status, 401);
    request.headers.push_back({"Authorization", app.as("admin").authorization});
    const Response response = app.router.handle(request);
    EXPECT_EQ(response.status, 413);
    EXPECT_EQ(response.body, "Failed to buffer the request body: length limit exceeded");
}

}  // namespace
}  // namespace qv::web
