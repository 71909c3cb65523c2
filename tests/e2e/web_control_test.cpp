#include <fmt/format.h>
#include <gmock/gmock.h>

#include <algorithm>
#include <csignal>

#include "base/file.h"
#include "base/text.h"
#include "model/maps.h"
#include "net/http_server.h"
#include "storage/create_storage.h"
#include "support/api_client.h"
#include "support/eventually.h"
#include "support/free_port.h"
#include "support/game_server.h"
#include "support/paths.h"
#include "support/program.h"
#include "support/standalone_config.h"
#include "support/temp_dir.h"

// A standalone bot, controlled through its web API.
namespace qv {
namespace {

using namespace std::chrono_literals;
using test::eventually;

class WebControl : public testing::Test {
protected:
    void SetUp() override {
        replace_file(
            config_path_,
            test::standalone_config(server_, database_) +
                fmt::format(
                    "[web]\nenabled = true\nbind_address = '127.0.0.1'\nport = {}\n"
                    "admin_password = 'secret'\njwt_secret = 'a key that outlasts a restart'\n"
                    "[map_repo]\nsources = ['{}']\n",
                    web_port_, repository_url()));
        bot_.emplace(std::vector<std::string>{test::quorvane_executable(), config_path_});
        ASSERT_TRUE(bot_->wait_for("Log tailer active", 60s)) << bot_->output();
        ASSERT_TRUE(bot_->wait_for("Web interface started", 60s)) << bot_->output();
        api_.sign_in("admin", "secret");
    }

    // Returns the database id, once the bot has identified the player.
    Storage::Id join(int slot) {
        server_.join(slot, {.name = fmt::format("Rico{}", slot), .guid = fmt::format("G{}", slot)});
        Storage::Id id = 0;
        EXPECT_TRUE(eventually([&] {
            const Json body = api_.get("/players").json();
            for (const Json& player : body.at("players")) {
                if (player["cid"] == std::to_string(slot)) id = player["id"];
            }
            return id > 0;
        }));
        return id;
    }

    std::string repository_url() const {
        return fmt::format("http://127.0.0.1:{}/", repository_.port());
    }

    test::GameServer server_;
    test::TempDir directory_;
    const net::HttpServer repository_{
        {.name = "maps", .address = "127.0.0.1:0"},
        [](const net::Request&) { return net::Response{200, "application/zip", "archive"}; }};
    const std::uint16_t web_port_ = test::free_port();
    const std::string database_ = "sqlite://" + (directory_ / "bot.db").string();
    const std::string config_path_ = directory_ / "the bot's config.toml";
    std::optional<test::Program> bot_;
    test::ApiClient api_{fmt::format("http://127.0.0.1:{}/api/v1", web_port_)};
};

TEST_F(WebControl, mutes_kicks_and_keeps_banned_players_out) {
    join(1);
    EXPECT_EQ(api_.post("/players/1/mute").json()["status"], "ok");
    EXPECT_TRUE(server_.player(1).value().muted);
    EXPECT_EQ(api_.post("/players/1/kick").json()["status"], "ok");
    EXPECT_FALSE(server_.player(1));

    for (const auto& [slot, body] : {std::pair(2, Json::object()), {3, {{"duration", 30}}}}) {
        join(slot);
        EXPECT_EQ(api_.post(fmt::format("/players/{}/ban", slot), body).json()["status"], "ok");
        EXPECT_FALSE(server_.player(slot));

        server_.join(slot + 5, {.name = "Back", .guid = fmt::format("G{}", slot)});
        EXPECT_TRUE(server_.wait_for(fmt::format("clientkick {}", slot + 5), 30s));
    }
}

TEST_F(WebControl, a_group_change_holds_at_once_and_survives_polling) {
    const Storage::Id id = join(3);
    const auto has_level_40 = [&] {
        server_.say(3, "!leveltest");
        return server_.wait_for("tell 3 ^3Rico3 ^7is Admin (level ^240^7)", 30s);
    };
    api_.put(fmt::format("/players/{}/group", id), {{"group_id", 16}});
    EXPECT_TRUE(has_level_40());

    // The poller refreshes each player every 15 s, and asks for the server info after every second
    // round.
    const std::size_t polls = server_.commands("serverinfo").size();
    ASSERT_TRUE(eventually([&] { return server_.commands("serverinfo").size() > polls; }, 90s));
    EXPECT_TRUE(has_level_40());
    EXPECT_EQ(create_storage(database_)->get_client(id)->level(), 40U);
}

TEST_F(WebControl, changes_the_map_and_imports_one) {
    api_.post("/server/map", {{"map", "ut4_abbey"}, {"action", "change"}});
    EXPECT_TRUE(
        eventually([&] { return api_.get("/server/maps").json()["current_map"] == "ut4_abbey"; }));

    MapRepoEntry entry;
    entry.filename = "ut4_new.pk3";
    entry.source_url = repository_url() + entry.filename;
    create_storage(database_)->upsert_map_repo_entries({entry});
    EXPECT_EQ(
        api_.post("/server/maps/import", {{"filename", entry.filename}}).json()["response_type"],
        "MapDownloaded");
    EXPECT_EQ(read_file(server_.log_path().parent_path() / entry.filename), "archive");

    const Json map = api_.get("/server/maps").json()["maps"].at(0);
    EXPECT_EQ(map["map_name"], "ut4_new");
    EXPECT_EQ(map["pending_restart"], true);
}

TEST_F(WebControl, two_restart_requests_restart_the_same_process_once) {
    const auto starts = [&] {
        return std::ranges::count_if(lines(bot_->output()), [](std::string_view line) {
            return line.find("Web interface started") != line.npos;
        });
    };
    {
        const std::jthread second([&] { api_.post("/server/restart"); });
        api_.post("/server/restart");
    }
    ASSERT_TRUE(eventually([&] { return starts() == 2; }, 60s)) << bot_->output();
    EXPECT_EQ(api_.get("/audit-log").json()["entries"].at(0)["action"], "bot_restart");

    bot_->signal(SIGINT);
    EXPECT_EQ(bot_->wait(), 128 + SIGINT);
    EXPECT_EQ(starts(), 2);
}

}  // namespace
}  // namespace qv
