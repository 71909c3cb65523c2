#include <gmock/gmock.h>

#include <future>
#include <set>
#include <string>
#include <vector>

#include "base/log.h"
#include "model/chat.h"
#include "model/fleet.h"
#include "model/maps.h"
#include "response_helpers.h"
#include "storage/sqlite/connection.h"
#include "support/eventually.h"
#include "sync/master/server_config.h"

namespace qv::web {
namespace {

using namespace std::chrono_literals;
using testing::AllOf;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

QuorvaneConfig master_config() {
    QuorvaneConfig config;
    config.map_repo.enabled = true;
    config.map_repo.sources = {"https://maps.example/"};
    config.update.url = "https://updates.invalid";
    return config;
}

// A master with the server 1, whose bot is played by the test.
class ManagedServers : public testing::Test {
protected:
    struct Exchange {
        Json request;  // as the bot received it
        Response response;
    };

    ManagedServers() {
        app.as("admin");
        add_server("alpha");
    }

    Storage::Id add_server(const std::string& name, std::optional<Time> last_seen = {}) {
        GameServer server;
        server.name = name;
        server.address = "192.0.2.1";
        server.port = 27960;
        server.status = "degraded";
        server.last_seen = last_seen;
        return app.storage->save_server(server);
    }

    GameServer stored() const { return app.storage->get_server(1).value(); }

    void store_config(const std::string& text) {
        app.storage->change_server(1, [&](GameServer& server) { server.config_json = text; });
    }

    Response send(const std::string& method, const std::string& path,
                  const std::string& body = "") {
        return app.send(method, "/api/v1/servers/1" + path, body);
    }

    Exchange relay(const std::string& method, const std::string& path, const std::string& body,
                   const sync::ClientResponse& answer) {
        auto response = std::async(std::launch::async, [&] { return send(method, path, body); });
        Json request;
        test::eventually([&] {
            for (const auto& entry : app.master.bot_requests.take(1)) {
                request = record::to_value(entry.request);
                app.master.bot_requests.answer(entry.id, answer);
            }
            return response.wait_for(0s) == std::future_status::ready;
        });
        return {request, response.get()};
    }

    WebApp app{WebApp::Mode::Master, master_config()};
};

std::string command_result(const Response& response) {
    const Json body = body_of(response);
    EXPECT_EQ(body.at("ok"), response.status == 200);
    return fmt::format("{} {}", response.status, text_at(body, "message").value_or(""));
}

constexpr auto wizard_body = R"({"install_path": "/srv/urt/", "hostname": "h", "game_mode": "CTF",
    "public_ip": " 198.51.100.7 ", "port": 27970, "rcon_password": "wizard", "max_clients": 8})";

TEST_F(ManagedServers, routes_send_their_request_and_relay_any_answer) {
    const struct {
        const char* method;
        const char* path;
        const char* body;
        const char* request_type;
        const char* params = "null";
    } cases[] = {
        {"GET", "/players", "", "GetPlayers"},
        {"POST", "/players/x/unmute", "", "UnmutePlayer", R"({"cid": "x"})"},
        {"PUT", "/cvar/g_gear", R"({"value": ""})", "SetCvar",
         R"({"name": "g_gear", "value": ""})"},
        {"PUT", "/map-configs", "[1]", "SaveMapConfig", R"({"config": [1]})"},
        {"DELETE", "/map-configs/7", "", "DeleteMapConfig", R"({"id": 7})"},
        {"POST", "/map-configs/by-name/A%20b/reset", "", "ResetMapConfig",
         R"({"map_name": "A b"})"},
        {"POST", "/scan-configs", "", "ScanConfigFiles"},
        {"POST", "/parse-config", R"({"path": "a"})", "ParseConfigFile", R"({"path": "a"})"},
        {"POST", "/browse", "{}", "BrowseFiles", R"({"path": ""})"},
        {"POST", "/check-game-log", R"({"path": "a"})", "CheckGameLog", R"({"path": "a"})"},
        {"POST", "/install-server", R"({"install_path": ""})", "InstallGameServer",
         R"({"install_path": ""})"},
        {"GET", "/wizard/suggest", "", "SuggestInstallDefaults"},
        {"POST", "/wizard/probe-ports", R"({"ports": [2, 0], "kind": "TCP"})", "DetectPorts",
         R"({"ports": [2, 0], "kind": "tcp"})"},
        {"POST", "/wizard/probe-ports", R"({"ports": [2], "kind": "other"})", "DetectPorts",
         R"({"ports": [2], "kind": "udp"})"},
        {"POST", "/wizard/service/RESTART", "", "GameServerService", R"({"action": "restart"})"},
        {"POST", "/force-update", "", "ForceUpdate",
         R"({"update_url": "https://updates.invalid", "channel": "dev"})"},
        {"POST", "/restart", "", "Restart"},
    };
    app.storage->set_server_update_channel(1, "dev");
    for (const auto& route : cases) {
        SCOPED_TRACE(route.path);
        auto [request, response] =
            relay(route.method, route.path, route.body, sync::response::Error{"refused"});
        EXPECT_EQ(request["request_type"], route.request_type);
        EXPECT_EQ(request["params"], Json::parse(route.params));
        EXPECT_EQ(response.status, 200);
        EXPECT_EQ(response.body, R"({"data":{"message":"refused"},"response_type":"Error"})");
    }
}

TEST_F(ManagedServers, invalid_input_is_refused_before_anything_is_queued_or_stored) {
    const auto wizard_with = [](const Json& changes) {
        Json body = Json::parse(wizard_body);
        body.update(changes);
        return body.dump();
    };
    const struct {
        const char* method;
        const char* path;
        std::string body;
        const char* result;
    } cases[] = {
        {"POST", "/wizard/probe-ports", R"({"ports": []})", "400 ports list is required"},
        {"POST", "/wizard/probe-ports", Json{{"ports", std::vector(65, 1)}}.dump(),
         "400 too many ports (max 64)"},
        {"POST", "/wizard/install", wizard_with({{"rcon_password", " "}, {"port", 0}}),
         "400 RCON password is required"},
        {"POST", "/wizard/install", wizard_with({{"port", 0}}), "400 port must be > 0"},
        {"POST", "/wizard/install", wizard_with({{"install_path", " "}}),
         "400 install_path is required"},
        {"POST", "/wizard/service/Reboot", "", "400 unknown service action: reboot"},
        {"PUT", "/config", R"({"address": "0.0.0.0", "port": 0, "rcon_password": ""})",
         "400 Game server address is required"},
        {"PUT", "/config", R"({"address": "a", "port": 0, "rcon_password": ""})",
         "400 Game server port is required"},
        {"PUT", "/config", R"({"address": "a", "port": 1, "rcon_password": ""})",
         "400 RCON password is required"},
        {"PUT", "/config", R"({"address": " ", "port": 1, "rcon_password": "p"})",
         "400 Game server address is required"},
        {"PUT", "/config", R"({"address": "192.0.2.2:27960", "port": 1, "rcon_password": "p"})",
         "400 address: '192.0.2.2:27960' is not a host name or an IP address"},
        {"PUT", "/config",
         R"({"address": "::1", "rcon_ip": "a b", "port": 1, "rcon_password": "p"})",
         "400 rcon_ip: 'a b' is not a host name or an IP address"},
        {"PUT", "/config",
         R"({"address": "a", "port": 1, "rcon_password": "p",
             "plugins": [{"name": "censor", "settings": {"bad_words": ["f**k"]}}]})",
         "400 censor.bad_words: 'f**k': quantifier does not follow a repeatable item"},
        {"PUT", "/plugins/censor", R"({"settings": {"bad_words": ["f**k"]}})",
         "400 censor.bad_words: 'f**k': quantifier does not follow a repeatable item"},
        {"PUT", "/update-channel", R"({"channel": " Beta "})",
         "400 Invalid channel 'Beta' — expected one of: production, beta, alpha, dev"},
        {"PUT", "/update-interval", R"({"interval_secs": 59})",
         "400 Invalid interval 59s — must be between 60 and 604800 seconds."},
        {"PUT", "/update-interval", R"({"interval_secs": 604801})",
         "400 Invalid interval 604801s — must be between 60 and 604800 seconds."},
        {"POST", "/maps/import", R"({"filename": "x.pk3"})",
         "404 'x.pk3' not found in map repo cache"},
        {"POST", "/kick", R"({"cid": "1"})", "404 Server 1 is not connected"},
        {"POST", "/kick", R"(["1"])", "404 Server 1 is not connected"},
        {"POST", "/ban", R"(["1"])", "404 Server 1 is not connected"},
        {"POST", "/ban", R"(["1", "spam", null, "GUID"])", "404 Server 1 is not connected"},
    };
    for (const auto& route : cases) {
        EXPECT_EQ(command_result(send(route.method, route.path, route.body)), route.result);
    }
    EXPECT_FALSE(app.master.wizard_stash.get(1));
    EXPECT_EQ(stored().config_version, 0);
    EXPECT_EQ(app.send("PUT", "/api/v1/servers/x/mapcycle", "{broken").body.substr(0, 11),
              "Invalid URL");
}

TEST_F(ManagedServers, viewers_get_no_secrets_and_change_nothing) {
    std::set<std::string> open;
    for (const Route& route : all_routes()) {
        if (!route.path.starts_with("/servers") || route.guard == Guard::AdminOnly) continue;
        open.insert(fmt::format("{} {}", route.method, route.path));
    }
    EXPECT_THAT(open, testing::UnorderedElementsAre(
                          "GET /servers", "GET /servers/:id", "GET /servers/:id/version",
                          "GET /servers/:id/live", "GET /servers/:id/players",
                          "GET /servers/:id/cvar/:name", "GET /servers/:id/maps",
                          "GET /servers/:id/mapcycle", "GET /servers/:id/map-configs",
                          "GET /servers/:id/map-configs/by-name/:map_name",
                          "GET /servers/:id/penalties", "GET /servers/:id/chat",
                          "POST /servers/:id/maps/refresh", "POST /servers/:id/maps/missing"));

    app.as("viewer");
    for (const std::string name : {"rconPassword", "g_password", "quit"}) {
        EXPECT_EQ(error_of(send("GET", "/cvar/" + name)), "403 Admin access required");
    }
    EXPECT_EQ(relay("GET", "/cvar/g_gravity", "", sync::response::Ok{}).response.status, 200);

    const Json config = {{"map_name", "ut4_casa"}, {"custom_commands", "set g_password hunter2"}};
    const std::pair<std::string, sync::ClientResponse> answers[] = {
        {"/map-configs", sync::response::MapConfigs{{config}}},
        {"/map-configs/by-name/ut4_casa", sync::response::Ok{"", Json{{"config", config}}}}};
    for (const auto& [path, answer] : answers) {
        app.as("viewer");
        EXPECT_THAT(relay("GET", path, "", answer).response.body,
                    AllOf(HasSubstr("ut4_casa"), Not(HasSubstr("custom_commands"))));
        app.as("admin");
        EXPECT_THAT(relay("GET", path, "", answer).response.body, HasSubstr("hunter2"));
    }
}

TEST_F(ManagedServers, a_console_command_is_logged_without_its_secret) {
    const log::Capture log;
    send("POST", "/rcon", R"({"command": "set rconPassword hunter2"})");
    EXPECT_THAT(log.text(), HasSubstr("rconPassword"));
    EXPECT_THAT(log.text(), Not(HasSubstr("hunter2")));
}

TEST_F(ManagedServers, a_server_is_online_for_a_minute_after_it_was_seen) {
    const auto recent = add_server("beta", now() - 5s);
    add_server("gamma", now() - 61s);
    app.master.client_versions.set(recent, {.version = "2.0.0", .build_hash = std::nullopt});

    const Json servers = body_of(app.get("/api/v1/servers"))["servers"];
    EXPECT_EQ(column(servers, "online"), Json({false, true, false}));
    EXPECT_EQ(column(servers, "status"), Json({"offline", "degraded", "offline"}));
    EXPECT_EQ(servers[1]["version"], "2.0.0");
    EXPECT_FALSE(servers[1].contains("build_hash"));
    EXPECT_EQ(body_of(send("GET", "")), servers[0]);
    EXPECT_EQ(error_of(app.get("/api/v1/servers/9")), "404 ");
}

TEST_F(ManagedServers, deleting_a_bot_that_is_not_connected_warns) {
    const Response response = send("DELETE", "");
    EXPECT_EQ(response.status, 200);
    EXPECT_THAT(body_of(response).value("warning", ""), HasSubstr("not connected"));
    EXPECT_FALSE(app.storage->get_server(1));
    EXPECT_EQ(send("DELETE", "").status, 204);

    const auto waiting = add_server("beta", now());  // its heartbeats arrive, but no websocket
    const Json warning = body_of(app.send("DELETE", fmt::format("/api/v1/servers/{}", waiting)));
    EXPECT_THAT(warning.value("warning", ""), HasSubstr("waits for a usable configuration"));
}

TEST_F(ManagedServers, a_busy_neighbour_does_not_hide_a_servers_chat) {
    const auto neighbour = add_server("beta");
    ChatMessage line;
    line.client_id = app.storage->save_client(Client("GUID", "Rico"));
    for (int number = 1; number <= 50; ++number) {
        line.server_id = number <= 3 ? 1 : neighbour;
        app.storage->save_chat_message(line);
    }
    EXPECT_EQ(column(body_of(send("GET", "/chat?limit=2"))["messages"], "id"), Json({3, 2}));
    EXPECT_EQ(column(body_of(send("GET", "/chat?before_id=3"))["messages"], "id"), Json({2, 1}));
    EXPECT_EQ(send("GET", "/penalties?before_id=x").status, 400);
}

TEST_F(ManagedServers, a_saved_configuration_gets_a_usable_game_log) {
    const std::pair<std::string, Json> cases[] = {
        {" games.log ", "~/.q3a/q3ut4/games.log"}, {" /srv/a.log ", "/srv/a.log"}, {" ", nullptr}};
    for (const auto& [sent, expected] : cases) {
        const Json body = {
            {"address", "192.0.2.2 "}, {"port", 1}, {"rcon_password", "p"}, {"game_log", sent}};
        EXPECT_EQ(command_result(send("PUT", "/config", body.dump())),
                  "200 Configuration saved and pushed");
        EXPECT_EQ(body_of(send("GET", "/config"))["config"]["game_log"], expected);
    }
    EXPECT_EQ(stored().config_version, 3);
    EXPECT_EQ(stored().address, "192.0.2.2");
}

TEST_F(ManagedServers, a_plugin_edit_changes_only_what_it_names) {
    send("PUT", "/plugins/spree", R"({"settings": {"a": 1}})");
    send("PUT", "/plugins/Spree", "{}");
    const Response last = send("PUT", "/plugins/spree", R"({"enabled": false, "settings": null})");

    EXPECT_EQ(body_of(last)["config_version"], 3);
    EXPECT_EQ(body_of(send("GET", "/plugins"))["overrides"], Json::parse(R"([
        {"name": "spree", "enabled": false, "settings": {"a": 1}},
        {"name": "Spree", "enabled": true, "settings": null}])"));
    EXPECT_EQ(command_result(app.put("/api/v1/servers/9/plugins/spree", "{}")),
              "404 Server not found");
}

TEST_F(ManagedServers, a_plugin_edit_keeps_an_unreadable_configuration) {
    const std::string damaged = R"({"address": "a", "rcon_password": "secret"})";
    store_config(damaged);

    EXPECT_THAT(error_of(send("PUT", "/plugins/spree", "{}")), StartsWith("500 Stored config"));
    EXPECT_EQ(send("GET", "/plugins").status, 500);
    EXPECT_EQ(body_of(send("GET", "/config"))["config"], nullptr);
    EXPECT_EQ(stored().config_json, damaged);
    EXPECT_EQ(stored().config_version, 0);
}

TEST_F(ManagedServers, a_finished_installation_is_saved_once) {
    store_config(R"({"address": "", "port": 0, "rcon_password": "", "delay": 0.5})");
    sync::response::InstallComplete report{.install_path = "/srv/urt/"};
    const auto poll = [&] { return relay("GET", "/install-status", "", report).response.status; };
    EXPECT_EQ(poll(), 200);
    EXPECT_EQ(stored().config_version, 0) << "there is no port or password to save";

    relay("POST", "/wizard/install", wizard_body, sync::response::Error{"refused"});
    poll();
    EXPECT_EQ(stored().config_version, 0) << "only the game's files were installed";

    report.port = 0;
    poll();
    const sync::ServerConfigPayload expected{.address = "198.51.100.7",
                                             .port = 27970,
                                             .rcon_password = "wizard",
                                             .game_log = "/srv/urt/q3ut4/games.log",
                                             .server_cfg_path = "/srv/urt/q3ut4/server.cfg",
                                             .delay = 0.5};
    EXPECT_EQ(sync::stored_config(stored()), expected);
    EXPECT_FALSE(app.master.wizard_stash.get(1));

    report.port = 27970;
    report.rcon_password = "wizard";
    poll();
    EXPECT_EQ(stored().config_version, 1);
    report.port = 27971;
    poll();
    EXPECT_EQ(stored().config_version, 2);
    EXPECT_EQ(stored().port, 27971);

    store_config(R"({"address": "edited", "port": 1, "rcon_password": "since"})");
    poll();  // the bot repeats its report until it restarts
    EXPECT_EQ(sync::stored_config(stored()).value().address, "edited");
    relay("POST", "/wizard/install", wizard_body, sync::response::InstallStarted{});
    poll();
    EXPECT_EQ(sync::stored_config(stored()).value().port, 27971);
}

TEST(ManagedServerWithoutDiskSpace, errors_name_the_reason) {
    const test::TempDir directory;
    const std::string file = directory / "master.db";
    WebApp app(WebApp::Mode::Master, {}, file);
    const auto id = app.as("admin").storage->save_server(GameServer());
    for (const auto* change : {"UPDATE", "DELETE"}) {
        sql::SqliteConnection(file).run_once(fmt::format(
            "CREATE TRIGGER no_{0} BEFORE {0} ON servers BEGIN SELECT RAISE(ABORT, 'full'); END",
            change));
    }

    auto response =
        std::async(std::launch::async, [&] { return app.get("/api/v1/servers/1/install-status"); });
    ASSERT_TRUE(test::eventually([&] { return app.master.bot_requests.queued(id) > 0; }));
    app.master.bot_requests.answer(
        app.master.bot_requests.take(id).at(0).id,
        sync::response::InstallComplete{.install_path = "/a", .port = 1, .rcon_password = "b"});
    EXPECT_THAT(command_result(response.get()),
                AllOf(StartsWith("500 The game is installed, but "), HasSubstr("full")));

    const std::string config = R"({"address": "a", "port": 1, "rcon_password": "b"})";
    EXPECT_THAT(command_result(app.put("/api/v1/servers/1/config", config)),
                AllOf(StartsWith("500 Failed to save configuration: "), HasSubstr("full")));
    EXPECT_THAT(error_of(app.put("/api/v1/servers/1/plugins/spree", "{}")), HasSubstr("full"));
    EXPECT_THAT(error_of(app.send("DELETE", "/api/v1/servers/1")), HasSubstr("full"));
}

TEST_F(ManagedServers, an_installation_without_a_public_address_is_reached_over_loopback) {
    app.storage->change_server(1, [](GameServer& server) { server.address = "0.0.0.0"; });
    store_config(R"({"address": "", "port": 1, "rcon_password": "", "rcon_port": 1})");
    sync::response::InstallComplete report{
        .install_path = "/srv/urt", .port = 27970, .rcon_password = "wizard"};
    report.rcon_ip = "127.0.0.1";
    relay("GET", "/install-status", "", report);

    const auto config = sync::stored_config(stored()).value();
    EXPECT_EQ(config.address, "127.0.0.1");
    EXPECT_EQ(config.rcon_ip, "127.0.0.1");
    EXPECT_EQ(config.rcon_port, 27970);
}

TEST_F(ManagedServers, an_imported_map_is_no_longer_missing) {
    MapRepoEntry entry;
    entry.filename = "ut4_docks.pk3";
    entry.source_url = "https://maps.example/ut4_docks.pk3";
    app.storage->upsert_map_repo_entries({entry});
    const auto missing = [&](const sync::ClientResponse& answer) {
        return relay("POST", "/maps/missing", R"({"maps": ["UT4_Casa", "ut4_docks"]})", answer)
            .response;
    };
    const auto import_docks = [&](const sync::ClientResponse& answer) {
        return relay("POST", "/maps/import", R"({"filename": "ut4_docks.pk3"})", answer).request;
    };
    const sync::response::MapList installed{{"ut4_casa"}};

    EXPECT_EQ(import_docks(sync::response::Error{"disk full"})["params"]["allowed_hosts"],
              Json({"https://maps.example/"}));
    EXPECT_EQ(column(body_of(missing(installed))["missing"], "repo_filename"),
              Json({"ut4_docks.pk3"}));
    import_docks(sync::response::MapDownloaded{"/srv/ut4_docks.pk3", 1});
    EXPECT_EQ(missing(installed).body, R"({"missing":[]})");
    EXPECT_EQ(error_of(missing(sync::response::Ok{})), "502 Unexpected response from client");

    const auto refresh = relay("POST", "/maps/refresh", "", sync::response::Error{"no reply"});
    EXPECT_EQ(command_result(refresh.response), "502 no reply");
    EXPECT_EQ(body_of(send("GET", "/maps"))["last_scan_error"], "no reply");
}

TEST_F(ManagedServers, update_settings_are_stored) {
    send("PUT", "/update-channel", R"({"channel": " alpha "})");
    send("PUT", "/update-interval", R"({"interval_secs": 604800})");
    EXPECT_EQ(command_result(send("PUT", "/update-enabled", R"({"enabled": false})")),
              "200 Auto-update disabled. Applied on next heartbeat.");
    EXPECT_EQ(stored().update_channel, "alpha");
    EXPECT_EQ(stored().update_interval, 604800U);
    EXPECT_FALSE(stored().update_enabled);
}

TEST(ManagedServersWithoutMaster, requests_to_bots_are_refused) {
    WebApp app(WebApp::Mode::Standalone, master_config());
    app.as("admin");
    EXPECT_EQ(app.get("/api/v1/servers/1/live").body,
              R"({"ok":false,"message":"Not running in master mode"})");
    EXPECT_EQ(app.post("/api/v1/servers/1/say", R"({"message": "hi"})").status, 503);
    EXPECT_EQ(command_result(app.post("/api/v1/servers/1/maps/refresh", "")),
              "503 Master sync channel not available");

    Json version = body_of(app.get("/api/v1/servers/1/version"));
    EXPECT_EQ(version["cached"], nullptr);
    EXPECT_EQ(version["client"]["status"], 503);
    EXPECT_THAT(version["latest"].value("error", ""), StartsWith("Manifest check failed: "));
}

}  // namespace
}  // namespace qv::web
