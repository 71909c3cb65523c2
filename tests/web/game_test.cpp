#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "model/accounts.h"
#include "web_app.h"

namespace qv::web {
namespace {

using testing::ElementsAre;

std::vector<std::string> audit(const WebApp& app) {
    std::vector<std::string> entries;
    for (const AuditEntry& entry : app.storage->get_audit_log(10, 0)) {
        entries.push_back(
            fmt::format("{} {}: {}", entry.admin_user_id.value_or(0), entry.action, entry.detail));
    }
    return entries;
}

TEST(GameRoutes, report_the_game_status) {
    WebApp app;
    app.clients.connect("3", Client("GUID", "Rico"));
    app.game.change([](Game& game) {
        game.start_map("ut4_casa");
        game.map_start_time = from_unix_seconds(1'750'000'000);
        game.round_start_time = from_unix_seconds(1'750'000'060);
        game.max_clients = 16;
    });
    EXPECT_EQ(
        app.as("viewer").get("/api/v1/server/status").body,
        R"({"follows_log":false,"game_name":"iourt43","game_type":null,"hostname":null,"map_name":"ut4_casa",)"
        R"("map_time_start":"2025-06-15T15:06:40Z","max_clients":16,"player_count":1,)"
        R"("round_time_start":"2025-06-15T15:07:40Z"})");
}

TEST(GameRoutes, forward_commands_to_the_game_server) {
    WebApp app;
    app.as("admin");
    app.server.set_cvar("g_gravity", "800");
    EXPECT_EQ(app.get("/api/v1/server/cvar/g_gravity").status, 200);
    EXPECT_EQ(Json::parse(app.get("/api/v1/server/cvar/g_gravity").body)["value"], "800");
    EXPECT_EQ(app.put("/api/v1/server/cvar/g_gravity", R"({"value": ""})").body,
              R"({"name":"g_gravity","ok":true,"value":""})");
    EXPECT_EQ(app.server.cvar("g_gravity"), "");
    EXPECT_EQ(app.post("/api/v1/server/say", R"({"message": "hello"})").body, R"({"status":"ok"})");
    EXPECT_TRUE(app.server.wait_for("say hello"));
    EXPECT_EQ(app.post("/api/v1/server/rcon", R"({"command": "nonsense"})").status, 200);
    EXPECT_TRUE(app.server.wait_for("nonsense"));
    EXPECT_THAT(audit(app), testing::UnorderedElementsAre("1 rcon: RCON: nonsense",
                                                          "1 set_cvar: set g_gravity \"\""));
}

TEST(GameRoutes, report_a_refusal_and_do_not_audit_it) {
    WebApp app;
    const auto set = [&](const std::string& name) {
        return app.as("admin").put("/api/v1/server/cvar/" + name, R"({"value": "7"})");
    };
    const auto play = [&](const char* map) {
        return app.as("admin").post("/api/v1/server/map",
                                    Json{{"map", map}, {"action", "change"}}.dump());
    };
    const std::pair<Response, std::string> cases[] = {
        {set("SV_cheats"), "SV_cheats is read only."},
        {set("fs_basepath"), "fs_basepath is write protected."},
        {set("timescale"), "timescale is cheat protected."},
        {play("ut4_moon"), "No map found matching 'ut4_moon'"},
        {play("ut4"), "Multiple maps found matching 'ut4': ut4_casa ut4_turnpike ut4_abbey"}};
    for (const auto& [response, words] : cases) {
        EXPECT_EQ(response.status, 400);
        EXPECT_EQ(response.body, Json({{"error", "The game server refused: " + words}}).dump());
    }
    EXPECT_THAT(audit(app), testing::IsEmpty());

    EXPECT_EQ(set("g_gametype").status, 200) << "it changes at the next map load";
    app.server.ignore("map ");
    EXPECT_EQ(play("ut4_moon").status, 200) << "silence is no refusal";
    EXPECT_THAT(audit(app), testing::UnorderedElementsAre("1 set_cvar: set g_gametype \"7\"",
                                                          "1 map_change: Changed map to ut4_moon"));
}

TEST(GameRoutes, split_long_messages) {
    WebApp app;
    const std::string first = "^1" + std::string(100, 'a');
    const std::string second = std::string(50, 'b');
    const std::pair<std::string, std::string> cases[] = {{"server/say", "say "},
                                                         {"players/3/message", "tell 3 "}};
    for (const auto& [path, command] : cases) {
        app.as("admin").post("/api/v1/" + path, Json{{"message", first + " " + second}}.dump());
        EXPECT_TRUE(app.server.wait_for(command + first)) << path;
        EXPECT_TRUE(app.server.wait_for(command + "^1" + second)) << path;
    }
}

TEST(GameRoutes, show_secrets_only_to_administrators) {
    WebApp app;
    app.server.set_cvar("sv_privatePassword", "swordfish");
    for (const char* const name : {"sv_privatePassword", "RCONPASSWORD", "auth_owners"}) {
        EXPECT_EQ(app.as("viewer").get(std::string("/api/v1/server/cvar/") + name).status, 403);
        EXPECT_EQ(app.as("admin").get(std::string("/api/v1/server/cvar/") + name).status, 200);
    }
    app.put("/api/v1/server/cvar/g_password", R"({"value": "swordfish"})");
    EXPECT_EQ(app.server.cvar("g_password"), "swordfish");
    EXPECT_THAT(audit(app), ElementsAre("1 set_cvar: set g_password \"********\""));
}

TEST(GameRoutes, are_audited_for_a_deleted_account) {
    WebApp app;
    app.as("admin");
    app.storage->delete_admin_user(1);
    app.post("/api/v1/server/rcon", R"({"command": "status"})");
    EXPECT_THAT(audit(app), ElementsAre("0 rcon: RCON: status (by ann)"));
}

TEST(GameRoutes, let_only_administrators_run_a_command_by_its_name) {
    WebApp app;
    for (const char* const name : {"quit", "map_restart", "killserver", "net_restart"}) {
        EXPECT_EQ(app.as("viewer").get(std::string("/api/v1/server/cvar/") + name).status, 403);
    }
    EXPECT_TRUE(app.server.commands().empty());
    EXPECT_EQ(app.get("/api/v1/server/cvar/mapname").status, 200);
}

TEST(GameRoutes, report_failures) {
    WebApp master(WebApp::Mode::Master);
    master.as("admin");
    const std::string unavailable = R"({"error":"Not available in master mode"})";
    EXPECT_EQ(master.get("/api/v1/server/status").status, 200);
    EXPECT_EQ(master.get("/api/v1/server/status").body, unavailable);
    for (const Response& response :
         {master.post("/api/v1/server/rcon", R"({"command": "status"})"),
          master.post("/api/v1/server/say", "{}"), master.get("/api/v1/server/cvar/g_gear"),
          master.put("/api/v1/server/cvar/g_gear", R"({"value": "0"})")}) {
        EXPECT_EQ(response.status, 503);
        EXPECT_EQ(response.body, unavailable);
    }
    EXPECT_THAT(audit(master), ElementsAre("1 rcon: RCON: status"));

    WebApp silent;
    silent.server.ignore();
    EXPECT_EQ(silent.as("admin").get("/api/v1/server/cvar/sv_hostname").body,
              R"({"name":"sv_hostname","raw":"","value":""})");
}

}  // namespace
}  // namespace qv::web
