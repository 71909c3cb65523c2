#include <gmock/gmock.h>

#include "base/log.h"
#include "model/chat.h"
#include "response_helpers.h"
#include "web/gear.h"
#include "web_app.h"

// The routes that read stored players, their penalties and their chat.
namespace qv::web {
namespace {

using testing::HasSubstr;

class History : public testing::Test {
protected:
    History() { app_.as("admin"); }

    Json get(const std::string& path) { return body_of(app_.get("/api/v1" + path)); }

    void add_penalty(Storage::Id player, PenaltyType type) {
        Penalty penalty;
        penalty.client_id = player;
        penalty.penalty_type = type;
        app_.storage->save_penalty(penalty);
    }

    WebApp app_;
    const Storage::Id rico_ = app_.storage->save_client(Client("GUID-A", "Rico"));
    const Storage::Id zed_ = app_.storage->save_client(Client("GUID-B", "Zed"));
};

TEST_F(History, details_include_the_live_state_only_while_connected) {
    app_.storage->save_alias(rico_, "Ricardo");
    app_.storage->set_client_group_bits(rico_, 128);
    add_penalty(rico_, PenaltyType::Kick);
    const std::string path = fmt::format("/players/{}", rico_);

    Json detail = get(path);
    EXPECT_FALSE(detail.contains("live"));
    EXPECT_EQ(detail["client"].at("cid"), nullptr);
    EXPECT_EQ(detail["client"]["group_name"], "Regular");
    EXPECT_EQ(detail["aliases"][0]["alias"], "Ricardo");
    EXPECT_EQ(detail["penalties"][0]["penalty_type"], "Kick");
    EXPECT_EQ(detail.at("xlr_stats"), nullptr);

    Client live = app_.storage->get_client(rico_).value();
    live.cid = "3";
    live.team = Team::Blue;
    live.gear = "G";
    app_.clients.connect("3", live);
    detail = get(path);
    EXPECT_EQ(detail["client"]["team"], "Blue");
    EXPECT_EQ(detail["live"].dump(),
              R"({"gear":"G","loadout":[{"category":"sidearm","code":"G","name":"Desert Eagle",)"
              R"("slot":"Sidearm"}],"ping":0,"score":0})");
    EXPECT_EQ(column(get("/clients?sort_by=name&order=ASC")["clients"], "online").dump(),
              "[true,false]");
    EXPECT_EQ(error_of(app_.get("/api/v1/players/99")), "404 Player not found");
}

TEST(Gear, is_decoded_by_character_position) {
    EXPECT_EQ(column(decode_gear("GLAOWAAG"), "slot").dump(),
              R"(["Sidearm","Primary","Grenade","Item 1"])");
    EXPECT_EQ(column(decode_gear("kkI"), "category").dump(), R"(["sidearm","smg","grenade"])");
    EXPECT_EQ(column(decode_gear("éZ"), "category").dump(), R"(["sniper"])");
    EXPECT_EQ(decode_gear("BPYd"), Json::array());
}

TEST_F(History, search_lists_each_player_once_and_alias_matches_last) {
    app_.storage->save_alias(rico_, "not Zed");
    app_.storage->save_alias(zed_, "Zed");
    EXPECT_EQ(column(get("/clients/search?q=zed")["clients"], "name").dump(), R"(["Zed","Rico"])");
    EXPECT_EQ(get("/clients/search?q=").dump(), R"({"clients":[]})");
    EXPECT_EQ(get("/clients?limit=0").dump(), R"({"clients":[],"total":2})");
}

TEST_F(History, chat_is_paged_capped_and_filtered) {
    for (int number = 1; number <= 210; ++number) {
        ChatMessage line;
        line.client_id = number % 2 == 0 ? rico_ : zed_;
        line.message = fmt::format("line {}", number);
        app_.storage->save_chat_message(line);
    }
    EXPECT_EQ(get("/chat?query=")["messages"].size(), 50U);
    EXPECT_EQ(get("/chat?limit=500")["messages"].size(), 200U);
    EXPECT_EQ(column(get("/chat?limit=2&before_id=100")["messages"], "id").dump(), "[99,98]");
    EXPECT_EQ(
        column(get(fmt::format("/chat?query=e+21&client_id={}", zed_))["messages"], "id").dump(),
        "[21]");
    for (const std::string query : {"limit=-1", "limit=ten", "limit=1&limit=2"}) {
        EXPECT_EQ(app_.get("/api/v1/chat?" + query).status, 400) << query;
    }
}

TEST_F(History, an_unban_lifts_only_that_players_bans) {
    using enum PenaltyType;
    for (const PenaltyType type : {Ban, Ban, TempBan, Warning}) add_penalty(rico_, type);
    add_penalty(zed_, Ban);

    EXPECT_EQ(app_.post(fmt::format("/api/v1/penalties/{}/disable", rico_), "").body,
              R"({"disabled_bans":2,"disabled_tempbans":1,"status":"ok"})");

    EXPECT_EQ(column(get("/penalties")["penalties"], "inactive").dump(), "[false,true,true,true]");
    const std::string of_rico = fmt::format("/penalties?limit=1&client_id={}&type=", rico_);
    EXPECT_EQ(column(get(of_rico + "Warning")["penalties"], "inactive").dump(), "[false]");
    EXPECT_EQ(get(of_rico + "warning")["penalties"].size(), 4U);
    EXPECT_EQ(get("/stats/summary").dump(),
              R"({"total_bans":1,"total_clients":2,"total_tempbans":0,"total_warnings":1})");

    const Json entry = get("/audit-log")["entries"][0];
    EXPECT_EQ(entry["admin_username"], "ann");
    EXPECT_EQ(entry["detail"], "Disabled bans for client_id=1 (bans=2, tempbans=1)");
}

TEST_F(History, a_failing_store_gives_empty_lists_and_a_warning) {
    app_.storage->shutdown();
    const std::pair<std::string, std::string> cases[] = {
        {"/chat", R"({"messages":[]})"},
        {"/votes", R"({"votes":[]})"},
        {"/penalties", R"({"penalties":[]})"},
        {"/aliases?client_id=1", R"({"aliases":[]})"},
        {"/groups", R"({"groups":[]})"},
        {"/audit-log", R"({"entries":[]})"},
        {"/users", R"({"users":[]})"},
        {"/clients/search?q=a", R"({"clients":[]})"},
        {"/stats/weapons", R"({"weapons":[]})"},
        {"/stats/maps", R"({"maps":[]})"},
        {"/stats/leaderboard", R"({"leaderboard":[]})"},
        {"/stats/player/1", R"({"stats":null,"weapons":[]})"},
    };
    for (const auto& [path, expected] : cases) {
        const log::Capture log;
        EXPECT_EQ(get(path).dump(), expected);
        EXPECT_THAT(log.text(), HasSubstr("WARN")) << path;
    }

    // Here an empty result would hide a failed action or lead to lost data.
    EXPECT_EQ(app_.post("/api/v1/penalties/1/disable", "").status, 500);
    EXPECT_EQ(app_.get("/api/v1/notes").status, 500);
    EXPECT_EQ(app_.get("/api/v1/clients").status, 500);
}

TEST(PluginList, shows_the_configured_entries_in_order_without_their_settings) {
    QuorvaneConfig config;
    config.plugins = record::from_json<std::vector<PluginConfig>>(R"([
        {"name": "tk", "enabled": false, "config_file": "tk.toml"},
        {"name": "afk", "settings": {"key": "secret"}}])");
    WebApp app(WebApp::Mode::Standalone, config);
    EXPECT_EQ(app.as("viewer").get("/api/v1/plugins").body,
              R"({"plugins":[{"config_file":"tk.toml","enabled":false,"name":"tk"},)"
              R"({"config_file":null,"enabled":true,"name":"afk"}]})");
}

TEST(PluginCatalog, omits_options_and_step_where_a_setting_has_none) {
    WebApp master(WebApp::Mode::Master);
    const Json plugins = body_of(master.as("viewer").get("/api/v1/plugins/catalog"))["plugins"];
    ASSERT_FALSE(plugins.empty());
    for (const Json& plugin : plugins) {
        for (const Json& field : plugin.at("schema").at("fields")) {
            EXPECT_EQ(field.contains("options"), field.at("type") == "select") << field;
            EXPECT_TRUE(field.value("step", Json(1)).is_number()) << field;
        }
    }
}

}  // namespace
}  // namespace qv::web
