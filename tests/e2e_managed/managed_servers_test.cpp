#include <fmt/format.h>
#include <gmock/gmock.h>

#include <list>
#include <thread>
#include <vector>

#include "base/file.h"
#include "base/text.h"
#include "config/config.h"
#include "model/maps.h"
#include "storage/create_storage.h"
#include "support/eventually.h"
#include "support/fleet.h"
#include "support/raw_client.h"
#include "support/update_server.h"

// The master's web API with real bots in front of simulated game servers.
namespace qv {
namespace {

using namespace std::chrono_literals;
using test::ApiResponse;
using test::BotProcess;
using test::eventually;
using testing::HasSubstr;
using testing::Not;

std::filesystem::path create_game_directory(const test::TempDir& root) {
    const std::filesystem::path directory = root / "q3ut4";
    std::filesystem::create_directory(directory);
    return directory;
}

// The "data" of a bot's answer, which must be of that type.
Json data_of(const ApiResponse& response, std::string_view type = "Ok") {
    const Json answer = response.json();
    EXPECT_EQ(text_at(answer, "response_type"), type) << response.status << ' ' << response.body;
    return answer.is_object() ? answer.value("data", Json()) : Json();
}

class ManagedServer : public testing::Test {
protected:
    ManagedServer() { game_.lift_flood_limit(); }

    std::string path(std::string_view rest) const {
        return fmt::format("/servers/{}{}", bot_.id(), rest);
    }

    bool has_players(std::size_t count) {
        return eventually([&] {
            return data_of(api_.get(path("/players")), "Players")["players"].size() == count;
        });
    }

    // Retries while the bot's websocket is not open yet.
    void send_command(std::string_view route, const Json& body) {
        ASSERT_TRUE(eventually([&] { return api_.post(path(route), body).status == 200; }))
            << route;
    }

    // Sends a request without waiting for its response.
    void start_request(test::RawClient& client, std::string_view method, std::string_view route,
                       std::string_view body) {
        ASSERT_TRUE(client.send(
            fmt::format("{} /api/v1{} HTTP/1.1\r\nHost: master\r\nAuthorization: Bearer {}\r\n"
                        "Content-Type: application/json\r\nContent-Length: {}\r\n\r\n{}",
                        method, path(route), api_.token(), body.size(), body)));
    }

    std::int64_t config_version() { return api_.get(path("/config")).json()["config_version"]; }

    test::TempDir root_;
    const std::filesystem::path game_dir_ = create_game_directory(root_);
    test::GameServer game_{{.log = game_dir_ / "games.log"}};
    test::MasterProcess master_;
    const test::ApiClient& api_ = master_.api();
    // An uninstall script is never fetched from such a URL, so a removal only ends the process.
    BotProcess bot_{master_, "alpha", &game_, {{"update", {{"url", "http://updates.invalid"}}}}};
};

TEST_F(ManagedServer, the_live_game_is_shown_and_controlled) {
    game_.join(1, {.name = "Rico", .guid = "RICO"});
    ASSERT_TRUE(has_players(1));
    Json live = data_of(api_.get(path("/live")), "LiveStatus");
    EXPECT_EQ(live["map"], "ut4_casa");
    EXPECT_EQ(live["players"][0]["name"], "Rico");
    EXPECT_EQ(api_.get(path("")).json()["online"], true);

    data_of(api_.post(path("/players/1/mute")));
    EXPECT_TRUE(game_.player(1)->muted);
    data_of(api_.put(path("/cvar/g_gravity"), {{"value", "400"}}));
    EXPECT_EQ(data_of(api_.get(path("/cvar/g_gravity")))["data"]["value"], "400");
    data_of(api_.get(path("/cvar/quit")), "Error");
    data_of(api_.post(path("/map"), {{"map", "ut4_abbey"}}));
    EXPECT_EQ(game_.map(), "ut4_abbey");

    EXPECT_EQ(api_.post(path("/maps/refresh")).json()["map_count"], 3);
    EXPECT_EQ(api_.get(path("/maps")).json()["maps"][0]["map_name"], "ut4_abbey");
    EXPECT_EQ(api_.get(path("/version")).json()["client"]["response"]["data"]["build_hash"],
              api_.get("/version").json()["build_hash"]);
}

TEST_F(ManagedServer, commands_reach_the_game_and_deletion_ends_the_bot) {
    game_.join(1, {.name = "Rico", .guid = "RICO"});
    game_.join(2, {.name = "Ana", .guid = "ANA"});
    game_.join(3, {.name = "Troll", .guid = "TROLL"});
    ASSERT_TRUE(has_players(3));

    send_command("/say", {{"message", "hello all"}});
    EXPECT_THAT(game_.wait_for_any("say"), HasSubstr("hello all"));
    send_command("/message", {{"cid", "1"}, {"message", "hello you"}});
    EXPECT_TRUE(eventually([&] {
        return join(game_.commands("tell 1"), " ").find("hello you") != std::string::npos;
    }));
    send_command("/rcon", {{"command", "set g_password hunter2"}});
    EXPECT_TRUE(eventually([&] { return game_.cvar("g_password") == "hunter2"; }));

    send_command("/kick", {{"cid", "1"}});
    send_command("/ban", {{"cid", "2"}, {"duration_minutes", 30}});
    send_command("/ban", {{"cid", "3"}, {"reason", "spam"}});
    ASSERT_TRUE(eventually([&] { return game_.slots().empty(); }));
    game_.join(4, {.name = "Rico", .guid = "RICO"});
    game_.join(5, {.name = "Ana", .guid = "ANA"});
    game_.join(6, {.name = "Troll", .guid = "TROLL"});
    EXPECT_TRUE(eventually([&] { return game_.slots() == std::vector{4}; }));

    EXPECT_EQ(api_.del(path("")).status, 204);
    EXPECT_EQ(bot_.program().wait(), 0);
    EXPECT_EQ(api_.get(path("")).status, 404);
    EXPECT_THAT(master_.program().output() + bot_.program().output(), Not(HasSubstr("hunter2")));
}

TEST_F(ManagedServer, game_files_and_map_configurations_are_edited) {
    const Json maps = {"ut4_abbey", "ut4_casa"};
    data_of(api_.put(path("/mapcycle"), {{"maps", maps}}));
    EXPECT_EQ(read_file(game_dir_ / "mapcycle.txt"), "ut4_abbey\nut4_casa\n");
    EXPECT_EQ(data_of(api_.get(path("/mapcycle")), "Mapcycle")["maps"], maps);

    const Json file = {{"path", game_dir_ / "server.cfg"}, {"contents", "set g_gravity 500\n"}};
    data_of(api_.put(path("/server-cfg"), file));
    EXPECT_EQ(data_of(api_.get(path("/server-cfg")), "ServerCfg"), file);

    const std::string casa = path("/map-configs/by-name/ut4_casa");
    Json config = data_of(api_.get(casa))["data"]["config"];
    config.update({{"g_gravity", 321}, {"source", "user"}});
    data_of(api_.put(path("/map-configs"), config));
    data_of(api_.post(casa + "/apply"));
    EXPECT_EQ(game_.cvar("g_gravity"), "321");

    config["g_gravity"] = 654;
    ASSERT_EQ(api_.put("/map-config-defaults/ut4_casa", config).status, 200);
    for (const bool overwrite : {false, true}) {
        api_.post("/map-config-defaults/ut4_casa/propagate", {{"overwrite_user_edits", overwrite}});
        EXPECT_EQ(data_of(api_.get(casa))["data"]["config"]["g_gravity"], overwrite ? 654 : 321);
    }

    data_of(api_.del(path("/map-configs/" + config["id"].dump())));
    EXPECT_THAT(data_of(api_.get(path("/map-configs")), "MapConfigs").dump(),
                Not(HasSubstr("ut4_casa")));
}

TEST_F(ManagedServer, a_plugin_edit_keeps_the_bots_own_server_settings) {
    EXPECT_EQ(api_.put(path("/plugins/spree"), {{"enabled", false}}).status, 200);
    ASSERT_EQ(bot_.program().wait(), 0);

    const QuorvaneConfig config = QuorvaneConfig::from_file(bot_.config_path());
    EXPECT_EQ(config.server.rcon_password, game_.password());
    EXPECT_EQ(config.server.game_log, game_.log_path().string());
    EXPECT_EQ(config.plugins.at(0).name, "spree");
    EXPECT_FALSE(config.plugins.at(0).enabled);

    bot_.start();
    bot_.expect_output("Log tailer active");
    game_.join(1, {.name = "Rico"});
    EXPECT_TRUE(has_players(1));
}

TEST_F(ManagedServer, a_restarted_bot_serves_again_in_the_same_process) {
    data_of(api_.post(path("/restart")), "Restarting");
    bot_.expect_output("Restarting client process now");
    ASSERT_TRUE(eventually([&] {
        const std::string output = bot_.program().output();
        return output.rfind("Log tailer active") > output.find("Restarting client process now");
    }));
    game_.join(1, {.name = "Rico"});
    EXPECT_TRUE(has_players(1));
    send_command("/say", {{"message", "back"}});
    EXPECT_THAT(game_.wait_for_any("say"), HasSubstr("back"));
}

TEST(ManagedMaps, a_missing_map_is_imported_once_from_the_repository) {
    const test::UpdateServer repository;
    replace_file(repository.directory() / "ut4_docks.pk3", "PK map");
    const test::TempDir root;
    const auto game_dir = create_game_directory(root);
    const test::GameServer game({.log = game_dir / "games.log"});
    test::MasterProcess master(
        Json{{"map_repo", {{"enabled", true}, {"sources", {repository.url()}}}}});
    const BotProcess bot(master, "alpha", &game);
    create_storage(master.database())
        ->upsert_map_repo_entries({{.filename = "ut4_docks.pk3",
                                    .size = 6,
                                    .mtime = {},
                                    .source_url = repository.url() + "/ut4_docks.pk3"}});
    const auto post = [&](std::string_view action, const Json& body) {
        return master.api().post(fmt::format("/servers/{}/maps/{}", bot.id(), action), body);
    };
    const Json wanted = {{"maps", {"ut4_docks"}}};
    const Json file = {{"filename", "ut4_docks.pk3"}};

    EXPECT_EQ(post("missing", wanted).json()["missing"][0]["repo_filename"], "ut4_docks.pk3");
    EXPECT_EQ(data_of(post("import", file), "MapDownloaded")["size"], 6);
    EXPECT_EQ(read_file(game_dir / "ut4_docks.pk3"), "PK map");
    EXPECT_EQ(post("missing", wanted).json()["missing"], Json::array());
    EXPECT_EQ(data_of(post("import", file), "Error")["message"],
              "ut4_docks.pk3 already exists on server");
}

TEST_F(ManagedServer, parallel_plugin_edits_are_all_stored) {
    constexpr unsigned edits = 20;
    bot_.stop();
    const std::int64_t before = config_version();

    std::vector<std::jthread> editors;
    for (unsigned edit = 0; edit < edits; ++edit) {
        editors.emplace_back([&, edit] {
            const std::string plugin = path(fmt::format("/plugins/plugin{}", edit));
            EXPECT_EQ(api_.put(plugin, {{"enabled", false}}).status, 200);
        });
    }
    editors.clear();

    EXPECT_EQ(api_.get(path("/plugins")).json()["overrides"].size(), edits);
    EXPECT_EQ(config_version(), before + edits);
}

TEST_F(ManagedServer, registrations_neither_lose_nor_add_a_configuration_version) {
    constexpr int saves = 50;
    const std::int64_t before = config_version();
    std::jthread restarter([&](const std::stop_token& stop) {
        do {
            bot_.kill();
            bot_.start();
        } while (!stop.stop_requested());
    });

    for (int save = 1; save <= saves; ++save) {
        const Json config = {{"address", "127.0.0.1"},
                             {"port", game_.port()},
                             {"rcon_password", fmt::format("password{}", save)}};
        EXPECT_EQ(api_.put(path("/config"), config).status, 200);
    }
    restarter = {};

    EXPECT_EQ(config_version(), before + saves);
    EXPECT_EQ(api_.get(path("/config")).json()["config"]["rcon_password"], "password50");
}

TEST_F(ManagedServer, requests_for_an_absent_bot_expire_and_block_no_other_bot) {
    test::GameServer other_game;
    const BotProcess other(master_, "beta", &other_game);
    bot_.stop();

    {
        test::RawClient abandoned(master_.web_port());
        start_request(abandoned, "PUT", "/cvar/g_gravity", R"({"value": "123"})");
    }
    std::list<test::RawClient> browsers;
    for (int request = 0; request < 30; ++request) {  // nearly as many as may wait for one bot
        start_request(browsers.emplace_back(master_.web_port()), "POST", "/map",
                      R"({"map": "ut4_abbey"})");
    }

    data_of(api_.get(fmt::format("/servers/{}/live", other.id())), "LiveStatus");
    EXPECT_EQ(browsers.front().read_to("}", 10ms), "") << "the other bot's request had to wait";
    for (test::RawClient& browser : browsers) {
        const std::string response = browser.read_to("}", 60s);
        ASSERT_THAT(response, testing::StartsWith("HTTP/1.1 504"));
        ASSERT_THAT(response, HasSubstr("Request timed out waiting for client response"));
    }

    bot_.start();
    bot_.expect_output("Log tailer active");
    data_of(api_.get(path("/cvar/g_gravity")));
    EXPECT_NE(game_.cvar("g_gravity"), "123");
    EXPECT_EQ(game_.map(), "ut4_casa");
}

}  // namespace
}  // namespace qv
