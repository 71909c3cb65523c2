#include <gmock/gmock.h>

#include "base/file.h"
#include "base/log.h"
#include "storage/dsn.h"
#include "support/environment.h"
#include "support/mariadb.h"
#include "web_app.h"

namespace qv::web {
namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

constexpr std::string_view config_text = R"(
[quorvane]
bot_name = "bot"
database = "mysql://qv:secret%40db@old:3306/qv"
logfile = ""
[server]
public_ip = "127.0.0.1"
port = 27960
rcon_password = "secret-rcon"
game_log = "/srv/games.log"
[web]
jwt_secret = "secret-jwt"
admin_password = "secret-admin"
[master]
tls_cert = "c"
tls_key = "k"
ca_cert = "a"
quick_connect_token = "secret-token"
[[plugins]]
name = "admin"
)";

class ConfigRoutes : public testing::Test {
protected:
    ConfigRoutes() { replace_file(file, config_text); }

    Response post(std::string_view route, const Json& body) {
        return app.as("admin").post(fmt::format("/api/v1/config/{}", route), body.dump());
    }
    Response put(std::string body) {
        return app.as("admin").put("/api/v1/config", std::move(body));
    }
    static std::string outcome(const Response& response) {
        return fmt::format("{} {}", response.status, Json::parse(response.body).value("error", ""));
    }

    WebApp app{WebApp::Mode::Standalone, QuorvaneConfig::from_text(config_text)};
    const std::string file = app.state.config_path;
};

TEST_F(ConfigRoutes, masked_secrets_survive_a_round_trip) {
    const std::string shown = app.as("admin").get("/api/v1/config").body;
    EXPECT_THAT(shown, Not(testing::ContainsRegex("secret[-%]")));
    Json config = Json::parse(shown)["config"];
    EXPECT_EQ(config["quorvane"]["database"], "mysql://qv:********@old:3306/qv");
    EXPECT_EQ(config["master"]["quick_connect_token"], "********");

    test::MariaDb& server = test::MariaDb::shared();
    server.run_as_root("GRANT ALL ON *.* TO qv@'%' IDENTIFIED BY 'secret@db'");
    const std::string location =
        fmt::format("@127.0.0.1:{}/{}", server.port(), parse_dsn(server.new_database()).database);
    config["quorvane"]["database"] = "mysql://qv:********" + location;
    ASSERT_EQ(outcome(put(config.dump())), "200 ");
    Json expected = record::to_value(app.config);
    expected["quorvane"]["database"] = "mysql://qv:secret%40db" + location;
    EXPECT_EQ(record::to_value(QuorvaneConfig::from_file(file)), expected);
    EXPECT_EQ(app.storage->get_audit_log(9, 0).at(0).action, "config_update");
}

TEST_F(ConfigRoutes, an_empty_secret_is_not_masked) {
    rewrite_config(file, [](Json& root) {
        root["server"]["rcon_password"] = "";
        root["quorvane"]["database"] = "mysql://qv:@old/qv";
    });
    const Json saved = Json::parse(app.as("admin").get("/api/v1/config").body)["saved"];
    EXPECT_EQ(saved["server"]["rcon_password"], "");
    EXPECT_EQ(saved["quorvane"]["database"], "mysql://qv:@old/qv");

    ASSERT_EQ(put(saved.dump()).status, 200);
    EXPECT_EQ(QuorvaneConfig::from_file(file).web.jwt_secret, "secret-jwt");
}

TEST_F(ConfigRoutes, an_unchanged_value_is_not_checked_again) {
    rewrite_config(file, [](Json& root) {
        root["server"]["public_ip"] = "no such host ";
        root["web"].update({{"enabled", true}, {"bind_address", "localhost"}});
    });
    Json saved = Json::parse(app.as("admin").get("/api/v1/config").body)["saved"];
    saved["server"]["port"] = 27961;
    EXPECT_EQ(outcome(put(saved.dump())), "200 ");

    EXPECT_EQ(outcome(put(R"({"web": {"enabled": false}})")), "200 ");
    EXPECT_THAT(outcome(put(R"({"web": {"enabled": true}})")),
                StartsWith("400 Invalid configuration: web.bind_address: "));
}

TEST_F(ConfigRoutes, refuses_a_list_entry_that_a_plugin_cannot_use) {
    const auto put_entry = [&](const char* plugin, const char* key, const char* entry) {
        const Json settings = {{key, {"10.0.0.1-10.0.0.9", entry}}};
        return outcome(put(Json{{"plugins", {{{"name", plugin}, {"settings", settings}}}}}.dump()));
    };
    for (const auto& [plugin, key] : {std::pair("censor", "bad_words"),
                                      {"censor", "bad_names"},
                                      {"censorurt", "banned_names"},
                                      {"namechecker", "forbidden_patterns"}}) {
        EXPECT_EQ(put_entry(plugin, key, "f**k"),
                  fmt::format("400 Invalid configuration: plugins: {}.{}: 'f**k': quantifier does "
                              "not follow a repeatable item",
                              plugin, key));
        EXPECT_EQ(put_entry(plugin, key, "f..k"), "200 ");
    }

    // Compiled as it is written, while the other plugins trim their patterns.
    EXPECT_EQ(put_entry("namechecker", "forbidden_patterns", R"(^clan\ )"), "200 ");
    EXPECT_THAT(put_entry("censor", "bad_names", R"(^clan\ )"), StartsWith("400 "));

    EXPECT_EQ(put_entry("vpncheck", "blocked_ranges", "10.0.0.0/24"),
              "400 Invalid configuration: plugins: vpncheck.blocked_ranges: '10.0.0.0/24': not an "
              "IPv4 address range such as 10.0.0.0-10.0.0.255");
    EXPECT_THAT(put_entry("vpncheck", "blocked_ranges", "10.0.0.9-10.0.0.1"), StartsWith("400 "));
    EXPECT_EQ(put_entry("vpncheck", "blocked_ranges", "10.0.0.0 - 10.0.0.255"), "200 ");
    EXPECT_EQ(put_entry("vpncheck", "blocked_ranges", ""), "200 ");

    // A file may hold such an entry already.
    const Json bad_words = {{"bad_words", {"f**k"}}};
    rewrite_config(file, [&](Json& root) {
        root["plugins"] = {{{"name", "censor"}, {"settings", bad_words}}};
    });
    Json saved = Json::parse(app.as("admin").get("/api/v1/config").body)["saved"];
    saved["plugins"][0]["enabled"] = false;
    EXPECT_EQ(outcome(put(saved.dump())), "200 ");
    // Another plugin can have the same settings, and ignores them.
    saved["plugins"][0]["name"] = "welcome";
    EXPECT_EQ(outcome(put(saved.dump())), "200 ");
    saved["plugins"][0]["name"] = "censor";
    EXPECT_THAT(outcome(put(saved.dump())), StartsWith("400 "));
}

TEST_F(ConfigRoutes, a_game_log_is_trimmed_and_an_empty_one_removed) {
    ASSERT_EQ(outcome(put(R"({"server": {"game_log": "/srv/new.log "}})")), "200 ");
    EXPECT_EQ(QuorvaneConfig::from_file(file).server.game_log, "/srv/new.log");
    ASSERT_EQ(outcome(put(R"({"server": {"game_log": null}})")), "200 ");
    EXPECT_EQ(QuorvaneConfig::from_file(file).server.game_log, "/srv/new.log");
    ASSERT_EQ(outcome(put(R"({"server": {"game_log": ""}})")), "200 ");
    EXPECT_EQ(QuorvaneConfig::from_file(file).server.game_log, std::nullopt);
}

TEST_F(ConfigRoutes, a_cleared_rcon_address_follows_the_servers_own) {
    const auto save = [&](const char* server) {
        EXPECT_EQ(outcome(put(fmt::format(R"({{"server": {}}})", server))), "200 ");
        return QuorvaneConfig::from_file(file).server;
    };
    EXPECT_EQ(save(R"({"rcon_ip": "127.0.0.2", "rcon_port": 27970})").rcon_port, 27970);
    EXPECT_EQ(save(R"({"port": 27970, "rcon_port": 27960})").effective_rcon_port(), 27960);
    const ServerSection cleared = save(R"({"rcon_ip": "127.0.0.1", "rcon_port": 27970})");
    EXPECT_FALSE(cleared.rcon_ip || cleared.rcon_port);

    rewrite_config(file, [](Json& root) { root["server"]["rcon_port"] = 27970; });
    EXPECT_EQ(save(R"({"port": 27980})").effective_rcon_port(), 27980);
}

TEST_F(ConfigRoutes, reports_the_saved_values_and_whether_they_need_a_restart) {
    const auto get = [&] { return Json::parse(app.as("admin").get("/api/v1/config").body); };
    rewrite_config(file, [](Json& root) { root["master"]["quick_connect_token"] = "another"; });
    EXPECT_EQ(get()["restart_needed"], false);

    ASSERT_EQ(put(R"({"server": {"rcon_password": "secret-new"}})").status, 200);
    EXPECT_EQ(get()["restart_needed"], true);
    EXPECT_EQ(get()["saved"]["server"]["rcon_password"], "********");

    ASSERT_EQ(put(R"({"plugins": [{"name": "afk"}]})").status, 200);
    EXPECT_EQ(get()["config"]["plugins"][0]["name"], "admin");
    EXPECT_EQ(get()["saved"]["plugins"][0]["name"], "afk");

    replace_file(file, "[broken");
    EXPECT_EQ(get()["saved"], nullptr);
    EXPECT_EQ(get()["config"]["server"]["port"], 27960);
}

TEST_F(ConfigRoutes, merges_editable_tables_and_replaces_the_plugins) {
    ASSERT_EQ(put(R"({"server": {"rcon_password": "", "game_log": null}, "master": {"port": 1},
                      "plugins": [null, {"name": "afk", "settings":
                          {"a": null, "b": [1, null], "c": 18446744073709551615}}]})")
                  .status,
              200);
    const auto config = QuorvaneConfig::from_file(file);
    EXPECT_EQ(config.server.rcon_password, "");
    EXPECT_EQ(config.server.game_log, "/srv/games.log");
    EXPECT_EQ(config.master->port, 9443);
    ASSERT_EQ(config.plugins.size(), 1u);
    EXPECT_EQ(config.plugins[0].settings->dump(), R"({"b":[1],"c":1.8446744073709552e+19})");
    EXPECT_EQ(put("[1]").status, 200);
}

TEST_F(ConfigRoutes, a_failed_update_leaves_the_file_alone) {
    EXPECT_THAT(outcome(put(R"({"server": {"port": 70000}})")),
                StartsWith("400 Invalid configuration: "));
    EXPECT_THAT(outcome(put(R"({"update": {"channel": "x"}})")), HasSubstr("channel 'x'"));
    EXPECT_EQ(read_file(file), config_text);

    replace_file(file, "[broken");
    EXPECT_THAT(outcome(put("{}")), StartsWith("500 Cannot parse config: "));
    fs::remove(file);
    EXPECT_THAT(outcome(put("{}")), StartsWith("500 Cannot read config: "));
    EXPECT_TRUE(app.storage->get_audit_log(9, 0).empty());
}

TEST_F(ConfigRoutes, checks_a_server_cfg_against_the_bot) {
    const std::string path = app.directory / "server.cfg";
    replace_file(path,
                 "set g_log games.log\nseta g_logsync 0\nset sv_rconPassword secret-rcon\n"
                 "set net_port 27961\nset g_gametype 4\nset d1 \"map ut4_abbey; vstr d2\"\n"
                 "set next ut4_casa\nexec more.cfg\n");
    const Json result = Json::parse(post("server-cfg", {{"path", path}}).body);

    std::vector<std::string> checks;
    for (const Json& check : result["checks"]) {
        checks.push_back(fmt::format("{} {} {}", check.value("key", ""), check.value("status", ""),
                                     check.value("fix_value", "-")));
    }
    EXPECT_THAT(checks,
                ElementsAre("g_log ok -", "g_logsync error 1", "g_logroll ok -",
                            "logfile warning 2", "rconPassword ok -", "sv_strictAuth warning 1",
                            "net_port error -", "g_gametype info -"));
    EXPECT_EQ(result["map_rotation"].dump(), R"(["ut4_abbey; vstr d2","ut4_casa"])");
    EXPECT_EQ(result["commands"].dump(), R"(["exec more.cfg"])");
    EXPECT_EQ(result["raw"], read_file(path));
}

TEST_F(ConfigRoutes, saves_and_lists_cfg_files) {
    const std::string path = app.directory / "b.cfg";
    replace_file(path, "old");
    fs::create_directory(app.directory / "zz");

    EXPECT_EQ(post("server-cfg/save", {{"path", path}, {"content", "new\r\n"}}).status, 200);
    EXPECT_EQ(read_file(path), "new\r\n");
    EXPECT_EQ(app.storage->get_audit_log(9, 0).at(0).detail, "Updated server config: " + path);
    EXPECT_EQ(
        Json::parse(post("browse", {{"path", app.directory / "zz/.."}}).body)["entries"].dump(),
        R"([{"is_dir":true,"name":"zz","size":0},{"is_dir":false,"name":"b.cfg","size":5}])");
    EXPECT_THAT(post("browse", Json::object()).body, HasSubstr(R"("parent":null,"path":"/")"));
    EXPECT_EQ(Json::parse(post("check-game-log", {{"path", path}}).body)["data"]["size"], 5);

    const test::ScopedEnvironment home("HOME", app.directory.path());
    EXPECT_EQ(post("server-cfg/save", {{"path", "~/b.cfg"}, {"content", "newer"}}).status, 200);
    EXPECT_EQ(Json::parse(post("server-cfg", {{"path", "~/b.cfg"}}).body)["raw"], "newer");
    EXPECT_EQ(post("browse", {{"path", "~/zz"}}).status, 200);
}

TEST_F(ConfigRoutes, refuses_unusable_paths) {
    const std::string absent = app.directory / "absent.cfg";
    const std::string disguised = file + std::string("\0.cfg", 5);
    const std::tuple<std::string_view, std::string, std::string_view> cases[] = {
        {"server-cfg", file, "400 Only .cfg files can be read."},
        {"server-cfg", disguised, "400 Only .cfg files can be read."},
        {"server-cfg", absent, "400 Cannot read file: No such file or directory (os error 2)"},
        {"server-cfg/save", disguised, "400 Only .cfg files can be written."},
        {"server-cfg/save", absent, "400 File does not exist."},
        {"browse", "relative", "400 Path must be absolute."},
        {"browse", file, "400 Path is not a directory."},
        {"browse", absent, "400 Invalid path: No such file or directory (os error 2)"},
    };
    for (const auto& [route, path, expected] : cases) {
        EXPECT_EQ(outcome(post(route, {{"path", path}, {"content", ""}})), expected) << path;
    }
    EXPECT_FALSE(fs::exists(absent));
    EXPECT_EQ(read_file(file), config_text);
}

TEST_F(ConfigRoutes, migration_reports_each_failure_without_the_password) {
    const DsnComponents target = parse_dsn(test::MariaDb::shared().new_database());
    const auto migrate = [&](const Json& changes) {
        Json body{{"host", target.host},
                  {"port", *target.port},
                  {"username", *target.user},
                  {"password", *target.password},
                  {"database", target.database}};
        body.update(changes);
        return outcome(post("migrate-to-mysql", body));
    };
    const log::Capture log;
    EXPECT_THAT(migrate({{"database", "a`; DROP"}}), StartsWith("400 Invalid database name."));
    EXPECT_THAT(migrate({{"host", "x@y"}}), StartsWith("400 Cannot connect to MySQL server: "));
    EXPECT_THAT(migrate({{"password", "no"}}),
                StartsWith("400 Cannot connect to MySQL server: Access denied"));
    EXPECT_THAT(migrate({{"database", ""}}), StartsWith("500 Cannot create database '': "));

    replace_file(file, "[broken");
    EXPECT_THAT(migrate(Json::object()), StartsWith("500 The data was copied to MySQL"));
    EXPECT_THAT(migrate(Json::object()),
                StartsWith("500 Migration failed: Write admin_users: Duplicate"));
    EXPECT_THAT(log.text(), Not(testing::ContainsRegex("p(@|%40)ss")));
}

}  // namespace
}  // namespace qv::web
