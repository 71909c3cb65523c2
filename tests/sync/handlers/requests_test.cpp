#include <gmock/gmock.h>

#include <cstdlib>

#include "base/build_id.h"
#include "base/file.h"
#include "base/log.h"
#include "bot/bot_parts.h"
#include "model/maps.h"
#include "net/http_server.h"
#include "record/json.h"
#include "record/log_text.h"
#include "support/eventually.h"
#include "support/example_server_cfg.h"
#include "sync/handlers/dispatch.h"
#include "update/live_settings.h"

namespace qv::sync {
namespace {

namespace fs = std::filesystem;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::StartsWith;

// A bot whose home directory has the game directory "game".
class Requests : public testing::Test {
protected:
    Requests() {
        fs::create_directories(game_dir_);
        ::setenv("HOME", home_.c_str(), 1);
        configure("game_log = '~/game/games.log'");
        context_.bot = &parts_.bot;
    }

    void configure(std::string_view server_keys) const {
        replace_file(context_.config_path,
                     fmt::format("[quorvane]\nbot_name = ''\ndatabase = ''\nlogfile = ''\n"
                                 "[server]\npublic_ip = ''\nport = 0\nrcon_password = ''\n{}\n",
                                 server_keys));
    }

    template <class Response = response::Ok>
    Response ask(const ClientRequest& request) {
        const ClientResponse answer = dispatch(request, context_);
        if (const auto* expected = std::get_if<Response>(&answer)) return *expected;
        ADD_FAILURE() << record::log_text(request) << " gave " << record::log_text(answer);
        return {};
    }

    std::string error(const ClientRequest& request) {
        return ask<response::Error>(request).message;
    }

    MapConfig stored_config(std::string_view map) const {
        return parts_.storage->get_map_config(map).value();
    }

    test::BotParts parts_;
    const fs::path root_ = fs::canonical(parts_.directory.path());
    const fs::path home_ = root_ / "home";
    const fs::path game_dir_ = home_ / "game";
    update::LiveSettings update_settings_{UpdateSection()};
    HandlerContext context_{.storage = *parts_.storage,
                            .config_path = root_ / "bot.toml",
                            .server_name = "Alpha",
                            .update_settings = update_settings_};
};

TEST_F(Requests, need_a_running_bot_for_the_game) {
    context_.bot = nullptr;
    const std::pair<ClientRequest, std::string> cases[] = {
        {request::GetLiveStatus{}, "GetLiveStatus"},
        {request::UnmutePlayer{"3"}, "MutePlayer"},
        {request::SetCvar{"bad name", ""}, "SetCvar"},
        {request::SetMapcycle{}, "SetMapcycle"},
        {request::ApplyMapConfig{"ut4_casa"}, "ApplyMapConfig (no BotContext)"}};
    for (const auto& [request, name] : cases) {
        EXPECT_EQ(error(request), name + " is unavailable — bot not fully initialised");
    }
    EXPECT_EQ(ask<response::Version>(request::GetVersion{}).build_hash, build_hash());
}

TEST_F(Requests, send_nothing_for_invalid_input) {
    const std::pair<ClientRequest, std::string> cases[] = {
        {request::ChangeMap{""}, "Invalid map name: "},
        {request::ChangeMap{"a;quit"}, "Invalid map name: a;quit"},
        {request::MutePlayer{""}, "Invalid client id"},
        {request::MutePlayer{"-1"}, "Invalid client id"},
        {request::GetCvar{"g.gear"}, "Invalid cvar name: g.gear"},
        {request::GetCvar{"Quit"}, "Invalid cvar name: Quit"},
        {request::SetCvar{"g_gear", "0\"\nquit"}, "Invalid cvar value"},
        {request::SetMapcycle{{"ut4_abbey", "ut4 casa"}}, "Invalid map name: ut4 casa"},
        {request::ForceUpdate{""}, "Master did not supply an update URL"}};
    for (const auto& [request, message] : cases) EXPECT_EQ(error(request), message);
    EXPECT_THAT(parts_.server.commands(), IsEmpty());
}

TEST_F(Requests, act_on_the_game_server) {
    parts_.server.join(3, {.name = "Rico"});
    EXPECT_EQ(ask(request::SetCvar{"sv_hostname", "A; B"}).message, "Set sv_hostname = A; B");
    EXPECT_EQ(ask(request::GetCvar{"sv_hostname"}).data.value()["value"], "A; B");
    EXPECT_THAT(ask<response::MapList>(request::ListMaps{}).maps, Contains("ut4_abbey"));
    EXPECT_EQ(ask(request::MutePlayer{"3"}).message, "Muted 3");
    EXPECT_TRUE(parts_.server.wait_for("mute 3"));
    ask(request::ChangeMap{"ut4_abbey"});
    EXPECT_TRUE(test::eventually([&] { return parts_.server.map() == "ut4_abbey"; }));
}

TEST_F(Requests, report_what_the_game_server_refuses) {
    const std::pair<ClientRequest, std::string> cases[] = {
        {request::ChangeMap{"ut4_moon"}, "No map found matching 'ut4_moon'"},
        {request::ChangeMap{"ut4"}, "Multiple maps found matching 'ut4': ut4_casa"},
        {request::SetCvar{"mapname", "a"}, "mapname is read only."}};
    for (const auto& [request, words] : cases) EXPECT_THAT(error(request), HasSubstr(words));
    EXPECT_EQ(ask(request::SetCvar{"g_gametype", "7"}).message, "Set g_gametype = 7");
}

TEST_F(Requests, fail_when_the_game_server_is_silent) {
    parts_.server.ignore();
    EXPECT_THAT(error(request::ListMaps{}), StartsWith("RCON fdir failed: "));
    EXPECT_THAT(error(request::GetCvar{"g_gear"}), StartsWith("RCON read failed: "));
    MapConfig config;
    config.map_name = "ut4_casa";
    config.timelimit = 20;
    parts_.storage->save_map_config(config);
    EXPECT_THAT(error(request::ApplyMapConfig{"ut4_casa"}), StartsWith("Failed to apply"));
}

TEST_F(Requests, report_the_live_game) {
    Client rico("GUID", "Rico");
    rico.team = Team::Red;
    rico.group_bits = 16;
    parts_.clients.connect("3", rico);
    parts_.game.change([](Game& game) {
        game.map_name = "ut4_casa";
        game.hostname = "";
    });
    EXPECT_EQ(
        record::to_json(ask<response::LiveStatus>(request::GetLiveStatus{})),
        R"({"map":"ut4_casa","player_count":1,"max_clients":0,"players":[{"cid":"3",)"
        R"("name":"Rico","guid":"GUID","team":"Red","score":0,"ping":0,"db_id":0,"level":4}],)"
        R"("extra":{"follows_log":false}})");
}

TEST_F(Requests, save_find_and_parse_a_config_file) {
    const std::string path = game_dir_ / "myserver.cfg";
    const std::string text = test::example_server_cfg(parts_.server);
    replace_file(game_dir_ / "a.cfg", "");
    ask(request::SaveConfigFile{path, text});

    const auto parsed = ask<response::ParsedConfig>(request::ParseConfigFile{path});
    EXPECT_EQ(parsed.settings,
              (ServerConfigPayload{"", parts_.server.port(), parts_.server.password(),
                                   game_dir_ / "games.log", path}));
    EXPECT_EQ(parsed.raw, text);
    EXPECT_TRUE(ask<response::GameLogCheck>(request::CheckGameLog{path}).ok);
    EXPECT_EQ(ask<response::ServerCfg>(request::GetServerCfg{}).path, path);
    EXPECT_EQ(ask<response::DirectoryListing>(request::BrowseFiles{"~"}).entries.at(0).name,
              "game");
    EXPECT_EQ(ask<response::DirectoryListing>(request::BrowseFiles{"~/game"}).path, game_dir_);

    fs::create_directories(home_ / ".q3a/q3ut4");
    replace_file(home_ / ".q3a/q3ut4/default.log", "");
    replace_file(path, "set g_log default.log");
    const auto incomplete = ask<response::ParsedConfig>(request::ParseConfigFile{path}).settings;
    EXPECT_EQ(incomplete.port, 0);
    EXPECT_EQ(incomplete.game_log, home_ / ".q3a/q3ut4/default.log");

    configure("server_cfg_path = '/missing.cfg'");
    EXPECT_THAT(error(request::GetServerCfg{}),
                StartsWith("Configured server_cfg_path /missing.cfg is not readable: "));
    replace_file(path, "set sv_hostname \xE9");
    EXPECT_THAT(error(request::ParseConfigFile{path}), StartsWith("Cannot read file: "));
}

TEST_F(Requests, keep_file_access_inside_the_allowed_directories) {
    replace_file(root_ / "outside.cfg", "untouched");
    replace_file(home_ / "notes.txt", "untouched");
    fs::create_directories(home_ / "q3ut4");
    fs::create_symlink(root_ / "outside.cfg", home_ / "link.cfg");
    fs::create_symlink(home_ / "notes.txt", home_ / "notes.cfg");
    fs::create_directory_symlink(root_, home_ / "up");

    for (const char* name :
         {"../outside.cfg", "q3ut4/../../outside.cfg", "link.cfg", "up/outside.cfg"}) {
        EXPECT_THAT(error(request::SaveConfigFile{home_ / name, ""}),
                    StartsWith("Refusing to write"));
        EXPECT_EQ(error(request::ParseConfigFile{home_ / name}),
                  "Path is not under a recognized game server directory");
    }
    for (const char* name : {"notes.txt", "notes.cfg"}) {
        EXPECT_EQ(error(request::SaveConfigFile{home_ / name, ""}),
                  "Only .cfg files can be written");
        EXPECT_EQ(error(request::ParseConfigFile{home_ / name}), "Only .cfg files can be read");
    }
    EXPECT_THAT(error(request::BrowseFiles{"/etc"}), StartsWith("Access denied: path must be"));
    EXPECT_THAT(error(request::BrowseFiles{home_ / "up"}),
                StartsWith("Access denied: resolved path"));
    ::setenv("HOME", "", 1);
    EXPECT_EQ(error(request::BrowseFiles{"/etc"}), "Cannot determine home directory");
    EXPECT_EQ(read_file(root_ / "outside.cfg"), "untouched");
}

TEST_F(Requests, use_the_map_cycle_that_the_server_names) {
    parts_.server.set_cvar("g_mapcycle", "ctf.txt");
    EXPECT_THAT(ask<response::Mapcycle>(request::GetMapcycle{}).maps, IsEmpty());
    ask(request::SetMapcycle{{"ut4_abbey", "ut4_casa"}});
    EXPECT_EQ(read_file(game_dir_ / "ctf.txt"), "ut4_abbey\nut4_casa\n");
    EXPECT_THAT(ask<response::Mapcycle>(request::GetMapcycle{}).maps,
                ElementsAre("ut4_abbey", "ut4_casa"));

    parts_.server.ignore("g_mapcycle");
    EXPECT_THAT(error(request::GetMapcycle{}), HasSubstr("no reply"));
    EXPECT_THAT(error(request::SetMapcycle{}), HasSubstr("no reply"));
    EXPECT_FALSE(fs::exists(game_dir_ / "mapcycle.txt"));
    parts_.server.stop_ignoring();

    replace_file(home_ / "bot.toml", "secret");
    fs::create_symlink(home_ / "bot.toml", game_dir_ / "mapcycle.txt");
    parts_.server.set_cvar("g_mapcycle", "../bot.toml");
    EXPECT_THAT(error(request::GetMapcycle{}), HasSubstr("inside the game directory"));
    EXPECT_THAT(error(request::SetMapcycle{}), HasSubstr("inside the game directory"));
    EXPECT_EQ(read_file(home_ / "bot.toml"), "secret");

    configure("");
    EXPECT_EQ(error(request::GetMapcycle{}),
              "Cannot determine server directory (game_log not set)");
}

TEST_F(Requests, use_the_map_cycle_of_the_installation_when_there_is_none_beside_the_log) {
    const fs::path installed = root_ / "install/q3ut4/mapcycle.txt";
    fs::create_directories(installed.parent_path());
    replace_file(installed, "ut4_casa\n{\n  g_gear \"0\"\n}\n");
    parts_.server.set_cvar("fs_basepath", (root_ / "install").string());
    EXPECT_THAT(ask<response::Mapcycle>(request::GetMapcycle{}).maps, ElementsAre("ut4_casa"));
    ask(request::SetMapcycle{{"ut4_abbey", "ut4_casa"}});
    EXPECT_EQ(read_file(installed), "ut4_abbey\nut4_casa\n{\n  g_gear \"0\"\n}\n");
    EXPECT_FALSE(fs::exists(game_dir_ / "mapcycle.txt"));

    replace_file(root_ / "secret", "secret");
    fs::remove(installed);
    fs::create_symlink(root_ / "secret", installed);
    EXPECT_THAT(error(request::GetMapcycle{}), HasSubstr("inside the game directory"));
    EXPECT_THAT(error(request::SetMapcycle{}), HasSubstr("inside the game directory"));
    EXPECT_EQ(read_file(root_ / "secret"), "secret");

    replace_file(game_dir_ / "mapcycle.txt", "ut4_turnpike");
    EXPECT_THAT(ask<response::Mapcycle>(request::GetMapcycle{}).maps, ElementsAre("ut4_turnpike"));
}

TEST_F(Requests, save_apply_and_reset_a_map_config) {
    const MapConfig seeded = parts_.storage->ensure_map_config("ut4_casa");
    MapConfig edited;
    edited.map_name = "ut4_casa";
    edited.g_gravity = 100;
    edited.custom_commands = "g_gametype 7";
    EXPECT_EQ(ask(request::SaveMapConfig{record::to_value(edited)}).data.value()["id"], seeded.id);
    EXPECT_EQ(stored_config("ut4_casa").supported_gametypes, seeded.supported_gametypes);

    ask(request::ApplyMapConfig{"ut4_casa"});
    EXPECT_TRUE(parts_.server.wait_for("g_gravity 100"));
    EXPECT_THAT(parts_.server.commands("map_restart"), IsEmpty());
    ask(request::ResetMapConfig{"ut4_casa"});
    EXPECT_EQ(stored_config("ut4_casa").g_gravity, seeded.g_gravity);
    ask(request::DeleteMapConfig{stored_config("ut4_casa").id});
    EXPECT_THAT(ask<response::MapConfigs>(request::ListMapConfigs{}).entries, IsEmpty());
    EXPECT_THAT(error(request::SaveMapConfig{7}), StartsWith("Invalid MapConfig payload: "));
}

TEST_F(Requests, replace_user_edits_with_a_default_only_on_request) {
    MapConfig config;
    config.map_name = "ut4_casa";
    config.timelimit = 5;
    config.supported_gametypes = "3,4";
    config.default_gametype = "3";
    parts_.storage->save_map_config(config);

    config.source = "default_seed";
    config.timelimit = 20;
    config.supported_gametypes.clear();
    config.default_gametype.reset();
    Json propagated = record::to_value(config);
    ask(request::SaveMapConfig{propagated});
    EXPECT_EQ(stored_config("ut4_casa").timelimit, 5);

    propagated["overwrite_user_edits"] = true;
    ask(request::SaveMapConfig{propagated});
    EXPECT_EQ(stored_config("ut4_casa").timelimit, 20);
    EXPECT_EQ(stored_config("ut4_casa").supported_gametypes, "");
    EXPECT_EQ(stored_config("ut4_casa").default_gametype, std::nullopt);
}

TEST_F(Requests, run_one_forced_update_at_a_time) {
    const net::HttpServer updates(
        {.name = "updates", .address = "127.0.0.1:0"}, [](const net::Request& request) {
            const Json binary = {{"url", "http://127.0.0.1:1/quorvane"},
                                 {"sha256", std::string(64, '0')},
                                 {"size", 7}};
            const Json manifest = {
                {"version", "9.0.0"},
                {"build_hash", request.path == "/dev/latest.json" ? "newer" : build_hash()},
                {"git_commit", ""},
                {"released_at", ""},
                {"platforms", {{platform, binary}}}};
            return net::Response::text(200, manifest.dump());
        });
    const std::string url = fmt::format("http://127.0.0.1:{}", updates.port());
    const log::Capture log;

    EXPECT_THAT(error(request::ForceUpdate{"http://127.0.0.1:1"}),
                StartsWith("Update check failed: "));
    ask<response::AlreadyUpToDate>(request::ForceUpdate{url, ""});
    EXPECT_EQ(ask<response::UpdateTriggered>(request::ForceUpdate{url, "dev"}).target_build,
              "newer");
    EXPECT_EQ(error(request::ForceUpdate{url, "dev"}), "An update is already in progress");
    EXPECT_TRUE(test::eventually([&] { return !context_.update_job.running(); }));
    EXPECT_THAT(log.text(), HasSubstr("Force-update: download failed"));
}

}  // namespace
}  // namespace qv::sync
