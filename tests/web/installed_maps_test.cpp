#include <gmock/gmock.h>

#include "model/maps.h"
#include "net/http_server.h"
#include "response_helpers.h"
#include "web_app.h"

namespace qv::web {
namespace {

using testing::ElementsAre;

class InstalledMaps : public testing::Test {
protected:
    InstalledMaps() { app_.as("admin"); }

    Response post(const std::string& path, std::string body = "") {
        return app_.post("/api/v1/server/" + path, std::move(body));
    }
    Json overview() { return body_of(app_.get("/api/v1/server/maps")); }

    WebApp app_;
};

TEST_F(InstalledMaps, a_scan_without_a_reply_fails_and_keeps_the_stored_maps) {
    EXPECT_EQ(overview().dump(),
              R"({"current_map":null,"last_scan_at":null,"last_scan_error":null,)"
              R"("last_scan_ok":false,"map_count":0,"maps":[]})");
    EXPECT_EQ(post("maps/refresh").body, R"({"map_count":3,"ok":true})");

    app_.server.ignore("fdir");
    EXPECT_EQ(error_of(post("maps/refresh")),
              "502 RCON fdir failed: no reply from the game server");
    EXPECT_EQ(overview()["last_scan_ok"], false);
    EXPECT_EQ(column(overview()["maps"], "map_name").dump(),
              R"(["ut4_abbey","ut4_casa","ut4_turnpike"])");

    app_.server.stop_ignoring();
    app_.server.send_empty_replies();
    EXPECT_EQ(post("maps/refresh").status, 200);
    EXPECT_EQ(overview()["last_scan_ok"], true);
}

TEST_F(InstalledMaps, missing_ones_are_looked_up_in_the_repository) {
    MapRepoEntry entry;
    entry.filename = "ut4_foo.pk3";
    entry.size = 7;
    entry.source_url = "https://elsewhere.invalid/ut4_foo.pk3";
    app_.storage->upsert_map_repo_entries({entry});
    app_.storage->mark_server_map_pending(0, "ut4_pending", std::nullopt, now());

    EXPECT_EQ(
        post("maps/missing", R"({"maps": [" UT4_Abbey ", "ut4_pending", " ", "Ut4_Foo", "x"]})")
            .body,
        R"({"missing":[{"map":"Ut4_Foo","repo_filename":"ut4_foo.pk3","repo_size":7},)"
        R"({"map":"x","repo_filename":null,"repo_size":null}]})");

    EXPECT_EQ(error_of(post("maps/import", R"({"filename": "x.pk3"})")),
              "404 'x.pk3' not found in map repo cache");
    EXPECT_EQ(post("maps/import", R"({"filename": "ut4_foo.pk3"})").body,
              R"({"data":{"message":"Download host 'elsewhere.invalid' not in allowlist"},)"
              R"("response_type":"Error"})");
    EXPECT_EQ(column(overview()["maps"], "map_name").dump(), R"(["ut4_pending"])");
}

TEST(MapImport, asks_the_game_server_for_its_directories) {
    const net::HttpServer repository(
        {.name = "maps", .address = "127.0.0.1:0"},
        [](const net::Request&) { return Response{200, "application/zip", "archive"}; });
    QuorvaneConfig config;
    config.map_repo.sources = {fmt::format("http://127.0.0.1:{}/", repository.port())};
    WebApp app(WebApp::Mode::Standalone, config);
    MapRepoEntry entry;
    entry.filename = "ut4_new.pk3";
    entry.source_url = config.map_repo.sources[0] + entry.filename;
    app.storage->upsert_map_repo_entries({entry});
    const test::TempDir game;
    std::filesystem::create_directory(game / "q3ut4");
    app.server.set_cvar("fs_homepath", "/nonexistent");
    app.server.set_cvar("fs_basepath", game.path().string());

    const Response response =
        app.as("admin").post("/api/v1/server/maps/import", R"({"filename": "ut4_new.pk3"})");

    ASSERT_EQ(body_of(response)["response_type"], "MapDownloaded") << response.body;
    // The game server may run as another user.
    EXPECT_EQ(status(game / "q3ut4/ut4_new.pk3").permissions(), std::filesystem::perms(0644));
}

TEST_F(InstalledMaps, a_map_change_is_validated_before_anything_is_sent) {
    const std::pair<std::string, std::string> invalid_requests[] = {
        {R"({"map": 7})", "400 Missing 'map' field"},
        {R"({"map": "a b"})", "400 Missing 'action' field"},
        {R"({"map": "a;quit", "action": "change"})", "400 Invalid map name"},
        {R"({"map": "a", "action": "next"})", "400 Invalid action. Use 'change' or 'setnext'"},
    };
    for (const auto& [body, error] : invalid_requests)
        EXPECT_EQ(error_of(post("map", body)), error);
    EXPECT_TRUE(app_.server.commands().empty());

    EXPECT_EQ(post("map", R"({"map": "ut4_turnpike", "action": "setnext"})").status, 200);
    EXPECT_TRUE(app_.server.wait_for("say ^7Next map set to ^2ut4_turnpike"));
    EXPECT_EQ(app_.server.cvar("g_nextmap"), "ut4_turnpike");
    EXPECT_EQ(post("map", R"({"map": "ut4_abbey", "action": "change"})").body,
              R"({"message":"Changing map to ut4_abbey","status":"ok"})");
    EXPECT_TRUE(app_.server.wait_for("map ut4_abbey"));
    EXPECT_THAT(audit_log(app_), ElementsAre("set_next_map: Set next map to ut4_turnpike",
                                             "map_change: Changed map to ut4_abbey"));
}

}  // namespace
}  // namespace qv::web
