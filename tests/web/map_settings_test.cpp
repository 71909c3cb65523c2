#include <gmock/gmock.h>

#include <future>

#include "base/file.h"
#include "model/fleet.h"
#include "model/maps.h"
#include "net/http_server.h"
#include "storage/sqlite/connection.h"
#include "support/eventually.h"
#include "web_app.h"

namespace qv::web {
namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

std::string outcome(const Response& response) {
    return fmt::format("{} {}", response.status, response.body);
}

std::string last_audit(const WebApp& app) {
    return app.storage->get_audit_log(1, 0).at(0).detail;
}

TEST(MapConfigRoutes, create_replace_and_delete) {
    WebApp app;
    app.as("admin");
    const std::string all = "/api/v1/map-configs";
    const std::string one = all + "/1";
    EXPECT_EQ(
        outcome(app.post(all, R"({"map_name": " ut4_casa ", "timelimit": 20, "source": "auto"})")),
        R"(201 {"id":1})");
    EXPECT_THAT(
        app.get(one).body,
        HasSubstr(R"("map_name":"ut4_casa","gametype":"","capturelimit":null,"timelimit":20)"));
    EXPECT_EQ(outcome(app.post(all, R"({"map_name": "ut4_casa"})")),
              R"(409 {"error":"Config for 'ut4_casa' already exists"})");

    EXPECT_EQ(outcome(app.put(one, R"({"id": 9, "map_name": "ut4_casa", "g_teamdamage": 1})")),
              R"(200 {"ok":true})");
    const Json stored = Json::parse(app.get(all).body)["configs"].at(0);
    EXPECT_EQ(stored["g_teamdamage"], 1);
    EXPECT_EQ(stored["timelimit"], nullptr);
    EXPECT_EQ(stored["source"], "user");

    const std::string command = "set g_password hunter2";
    app.put(one, Json{{"map_name", "ut4_casa"}, {"custom_commands", command}}.dump());
    for (const std::string& path : {all, one}) {
        EXPECT_THAT(app.as("viewer").get(path).body,
                    AllOf(HasSubstr("ut4_casa"), Not(HasSubstr("custom_commands"))));
        EXPECT_THAT(app.as("admin").get(path).body, HasSubstr(command));
    }

    EXPECT_EQ(app.send("DELETE", one).status, 200);
    EXPECT_EQ(last_audit(app), "Deleted map config for 'ut4_casa'");
    EXPECT_EQ(app.send("DELETE", one).status, 404);
    EXPECT_EQ(app.put(one, R"({"map_name": "x"})").status, 404);
    EXPECT_EQ(app.put(one, R"({"map_name": " "})").status, 400);
}

TEST(MapConfigRoutes, refuse_unreadable_bodies) {
    WebApp app;
    const std::tuple<std::string, std::string, int, std::string> cases[] = {
        {"map-configs/1", R"({"map_name": "a"} x)", 400, "JSON: trailing characters"},
        {"map-configs/1", R"({"map_name": "a", "timelimit": 20.5})", 422, "type: timelimit: "},
        {"map-configs/1", R"(["a", ""])", 422,
         "invalid length 2, expected struct MapConfigBody with 25 elements"},
        {"map-config-defaults/a", "{}", 422, "missing field `map_name`"},
        {"server/mapcycle", R"({"maps": ["a", 5]})", 422, "type: maps[1]: invalid type"},
        {"server/mapcycle", R"({"maps": []}])", 400, "trailing characters"},
    };
    for (const auto& [path, body, status, text] : cases) {
        const Response response = app.as("admin").put("/api/v1/" + path, body);
        EXPECT_EQ(response.status, status) << body;
        EXPECT_THAT(response.body, HasSubstr(text));
    }
}

TEST(MapConfigRoutes, a_default_replaces_a_user_edit_only_on_request) {
    WebApp app;
    app.as("admin");
    const std::string path = "/api/v1/map-config-defaults/my_map";
    EXPECT_EQ(app.post(path + "/propagate", "{}").status, 404);
    ASSERT_EQ(app.put(path, R"({"map_name": "other", "g_gravity": 100})").status, 200);
    EXPECT_THAT(app.get(path).body, StartsWith(R"({"map_name":"my_map")"));
    app.post("/api/v1/map-configs", R"({"map_name": "my_map", "g_gravity": 800})");

    EXPECT_THAT(app.post(path + "/propagate", "[]").body, HasSubstr(R"("master_updated":false)"));
    EXPECT_EQ(app.storage->get_map_config_by_id(1)->g_gravity, 800);
    app.post(path + "/propagate", R"({"overwrite_user_edits": true})");
    EXPECT_EQ(app.storage->get_map_config_by_id(1)->g_gravity, 100);
    EXPECT_EQ(app.storage->get_map_config_by_id(1)->source, "default_seed");
    EXPECT_EQ(last_audit(app),
              "Propagated map-config default 'my_map' (overwrite_user_edits=true, "
              "master_updated=true, clients_sent=0, skipped=0, failed=0)");

    EXPECT_EQ(app.send("DELETE", path).status, 200);
    EXPECT_EQ(app.get(path).status, 404);
}

TEST(MapConfigRoutes, a_master_sends_a_default_to_its_bots) {
    WebApp app(WebApp::Mode::Master);
    app.as("admin");
    const auto server_id = app.storage->save_server(GameServer());
    for (const bool overwrite : {false, true}) {
        auto response = std::async(std::launch::async, [&] {
            return app.post("/api/v1/map-config-defaults/ut4_casa/propagate",
                            Json{{"overwrite_user_edits", overwrite}}.dump());
        });
        ASSERT_TRUE(
            test::eventually([&] { return app.master.bot_requests.queued(server_id) > 0; }));
        const auto entry = app.master.bot_requests.take(server_id).at(0);
        app.master.bot_requests.answer(entry.id, sync::response::Error{"disk full"});

        const Json config = std::get<sync::request::SaveMapConfig>(entry.request).config;
        EXPECT_EQ(config["id"], 0);
        EXPECT_EQ(config["source"], "default_seed");
        EXPECT_EQ(config.contains("overwrite_user_edits"), overwrite);
        EXPECT_THAT(response.get().body,
                    HasSubstr(R"("clients_failed":1,"clients_sent":1,"clients_skipped":0)"));
    }
}

TEST(MapConfigRoutes, a_default_that_the_database_refuses_is_an_error) {
    using enum WebApp::Mode;
    const std::string is_full = "BEGIN SELECT RAISE(ABORT, 'full'); END";
    const std::tuple<WebApp::Mode, std::string, int, std::string> cases[] = {
        {Standalone, "CREATE TRIGGER t BEFORE INSERT ON map_configs " + is_full, 500, "full"},
        {Master, "CREATE TRIGGER t BEFORE INSERT ON map_configs " + is_full, 200,
         R"("master_updated":false)"},  // its bots are still asked
        {Master, "ALTER TABLE servers RENAME TO unreadable", 500, "servers"},
    };
    for (const auto& [mode, failure, status, text] : cases) {
        const test::TempDir directory;
        const std::string file = directory / "web.db";
        WebApp app(mode, {}, file);
        sql::SqliteConnection(file).run_once(failure);
        const Response response =
            app.as("admin").post("/api/v1/map-config-defaults/ut4_casa/propagate", "{}");
        EXPECT_EQ(response.status, status) << failure;
        EXPECT_THAT(response.body, HasSubstr(text));
    }
}

class MapcycleRoutes : public testing::Test {
protected:
    MapcycleRoutes() { std::filesystem::create_directory(home / "q3ut4"); }

    QuorvaneConfig config() const {
        QuorvaneConfig result;
        result.server.game_log = home / "q3ut4/games.log";
        return result;
    }

    const std::string route = "/api/v1/server/mapcycle";
    test::TempDir home;
    WebApp app{WebApp::Mode::Standalone, config()};
};

TEST_F(MapcycleRoutes, use_the_file_that_the_game_server_names) {
    app.as("admin").server.set_cvar("g_mapcycle", "ctf.txt");
    // A reply that misses the fixture's short window is an error.
    const auto repeat_until = [&](const auto& request, std::string_view text) {
        return test::eventually([&] { return request().find(text) != std::string::npos; });
    };
    EXPECT_TRUE(repeat_until([&] { return app.get(route).body; },
                             R"({"cycle_name":"ctf.txt","maps":[],"raw":""})"));
    EXPECT_TRUE(repeat_until(
        [&] { return app.put(route, R"({"maps": ["a", "b"]})").body + app.get(route).body; },
        R"({"cycle_name":"ctf.txt","maps":["a","b"],"raw":"a\nb\n"})"));
    EXPECT_THAT(app.as("viewer").get(route).body, HasSubstr(R"("maps":["a","b"],"raw":"")"));
    app.as("admin");
    EXPECT_EQ(last_audit(app), "Updated mapcycle (2 maps): a, b");
    EXPECT_EQ(outcome(app.put(route, R"({"maps": ["a", "b c"]})")),
              R"(400 {"error":"Invalid map name: b c"})");
    EXPECT_EQ(read_file(home / "q3ut4/ctf.txt"), "a\nb\n");

    replace_file(home / "q3ut4/mapcycle.txt", "ut4_casa { g_gear 0 }\n");
    app.server.ignore("g_mapcycle");
    EXPECT_EQ(app.get(route).status, 500);
    EXPECT_EQ(app.put(route, R"({"maps": ["a"]})").status, 500);
    EXPECT_EQ(read_file(home / "q3ut4/mapcycle.txt"), "ut4_casa { g_gear 0 }\n");
}

TEST_F(MapcycleRoutes, use_the_file_of_the_installation_when_there_is_none_beside_the_log) {
    std::filesystem::create_directories(home / "install/q3ut4");
    replace_file(home / "install/q3ut4/mapcycle.txt", "ut4_casa { g_gear 0 }\n");
    app.as("admin").server.set_cvar("fs_basepath", (home / "install").string());
    EXPECT_TRUE(test::eventually(
        [&] { return Json::parse(app.get(route).body)["maps"] == Json{"ut4_casa"}; }));

    // The log can be in another directory than the game's other files.
    std::filesystem::create_directories(home / "game/q3ut4");
    app.server.set_cvar("fs_homepath", (home / "game").string());
    std::filesystem::remove(home / "install/q3ut4/mapcycle.txt");
    EXPECT_TRUE(test::eventually(
        [&] { return app.put(route, R"({"maps": ["ut4_abbey"]})").status == 200; }));
    EXPECT_EQ(read_file(home / "game/q3ut4/mapcycle.txt"), "ut4_abbey\n");
    EXPECT_TRUE(test::eventually(
        [&] { return Json::parse(app.get(route).body)["maps"] == Json{"ut4_abbey"}; }));
    std::filesystem::remove(home / "game/q3ut4/mapcycle.txt");

    // A file beside the log would replace the real cycle.
    const auto expect_refusal = [&] {
        EXPECT_EQ(app.get(route).status, 500);
        EXPECT_EQ(app.put(route, R"({"maps": ["ut4_casa"]})").status, 500);
        EXPECT_FALSE(std::filesystem::exists(home / "q3ut4/mapcycle.txt"));
        EXPECT_FALSE(std::filesystem::exists(home / "game/q3ut4/mapcycle.txt"));
    };
    for (const char* other : {"/inside/a/container", "/", "."}) {
        app.server.set_cvar("fs_basepath", other);
        expect_refusal();
    }
    app.server.set_cvar("fs_basepath", (home / "install").string());
    for (const char* variable : {"fs_basepath", "fs_homepath"}) {
        app.server.ignore(variable);
        expect_refusal();
        app.server.stop_ignoring();
    }
}

TEST_F(MapcycleRoutes, never_touch_a_file_outside_the_game_directory) {
    const std::string outside = home / "quorvane.toml";
    replace_file(outside, "secret");
    for (const std::string& name : {std::string("../quorvane.toml"), outside}) {
        app.as("admin").server.set_cvar("g_mapcycle", name);
        EXPECT_EQ(app.put(route, R"({"maps": []})").status, 200);
        EXPECT_EQ(app.get(route).body, R"({"cycle_name":"mapcycle.txt","maps":[],"raw":"\n"})");
        EXPECT_EQ(read_file(outside), "secret");
    }
}

TEST_F(MapcycleRoutes, refuse_a_default_file_that_links_out_of_the_game_directory) {
    replace_file(home / "quorvane.toml", "secret");
    std::filesystem::create_symlink(home / "quorvane.toml", home / "q3ut4/mapcycle.txt");
    for (const Response& response :
         {app.as("viewer").get(route), app.as("admin").put(route, R"({"maps": []})")}) {
        EXPECT_EQ(response.status, 500);
        EXPECT_THAT(response.body, HasSubstr("inside the game directory"));
    }
    EXPECT_EQ(read_file(home / "quorvane.toml"), "secret");
}

TEST_F(MapcycleRoutes, report_an_unreadable_file_and_a_missing_game_log) {
    replace_file(home / "q3ut4/mapcycle.txt", "// caf\xE9\nut4_casa\n");
    EXPECT_EQ(app.as("admin").get(route).status, 500);

    WebApp master(WebApp::Mode::Master);
    EXPECT_EQ(master.as("admin").get(route).status, 200);
    EXPECT_THAT(master.put(route, R"({"maps": []})").body,
                HasSubstr("Cannot determine server directory"));
}

TEST(MapRepoRoutes, a_refresh_fills_the_catalog) {
    const net::HttpServer repository(
        {.name = "repository", .address = "127.0.0.1:0"}, [](const net::Request&) {
            return Response::text(200, R"(<a href="a.pk3">a</a> <a href="b.pk3">b</a>)");
        });
    QuorvaneConfig config;
    config.map_repo.sources = {fmt::format("http://127.0.0.1:{}", repository.port())};
    WebApp app(WebApp::Mode::Standalone, config);
    const auto status = [&] { return Json::parse(app.get("/api/v1/map-repo/status").body); };

    EXPECT_EQ(app.as("admin").post("/api/v1/map-repo/refresh", "").status, 200);
    ASSERT_TRUE(test::eventually([&] { return status()["entry_count"] == 2; }));
    const std::string time = status()["last_refresh"];
    EXPECT_THAT(time, testing::EndsWith("+00:00"));
    EXPECT_EQ(
        app.get("/api/v1/map-repo?q=PK3&limit=0&offset=1").body,
        fmt::format(R"({{"entries":[{{"filename":"b.pk3","last_seen_at":"{}","mtime":null,)"
                    R"("size":null,"source_url":"{}/b.pk3"}}],"total":2,"limit":1,"offset":1}})",
                    time, config.map_repo.sources[0]));

    config.map_repo.enabled = false;
    WebApp disabled(WebApp::Mode::Standalone, config);
    EXPECT_EQ(disabled.as("admin").post("/api/v1/map-repo/refresh", "").status, 400);
}

}  // namespace
}  // namespace qv::web
