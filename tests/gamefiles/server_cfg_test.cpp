#include "gamefiles/server_cfg.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

#include "gamefiles/config_checks.h"

namespace qv::gamefiles {
namespace {

using testing::Contains;
using testing::ElementsAre;

std::vector<std::string> findings(std::string_view text) {
    std::vector<std::string> result;
    for (const auto& check : run_config_checks(parse_server_cfg(text))) {
        result.push_back(fmt::format("{}: {}", check.status, check.message));
        if (check.fix_key)
            result.back() += fmt::format(" [{}={}]", *check.fix_key, *check.fix_value);
    }
    return result;
}

TEST(ServerCfg, reads_a_line_as_the_engine_does) {
    const std::pair<std::string, std::string> cases[] = {
        {"  seta sv_hostname \t\"^1My  Server\"\r\n", "sv_hostname=^1My  Server"},
        {R"(set  g_log   "games.log"   // or "")", "g_log=games.log"},
        {R"(sets URL "https://example.org"// site)", "URL=https://example.org"},
        {R"(set g_logsync 1 // "0" buffers)", "g_logsync=1"},
        {"set motd two words//note", "motd=two words"},
        {"SetU\tG_Gear\t0", "G_Gear=0"},
        {R"(set "g_log""a.log")", "g_log=a.log"},
        {R"(set g_log"a.log)", "g_log=a.log"},
        {R"(set empty "" // "x")", "empty="},
        {"set no_value", ""},
        {R"(set no_value // "x")", ""},
        {"// set a 1\r\n\r\n", ""},
        {"set", "command set"},
        {"settings a 1", "command settings a 1"},
        {" map ut4_casa // first", "command map ut4_casa // first"},
    };
    for (const auto& [line, expected] : cases) {
        const ServerCfg cfg = parse_server_cfg(line);
        std::string found;
        for (const auto& setting : cfg.settings) found += setting.key + "=" + setting.value;
        for (const auto& command : cfg.commands) found += "command " + command;
        EXPECT_EQ(found, expected) << line;
    }
}

TEST(ServerCfg, extracts_the_values_that_the_bot_needs) {
    EXPECT_EQ(parse_server_cfg("set net_port 1\nset net_port +27962").net_port(), 27962);
    EXPECT_EQ(parse_server_cfg("set net_port 70000").net_port(), std::nullopt);

    EXPECT_EQ(parse_server_cfg("set sv_rconPassword b").rcon_password(), "b");
    EXPECT_EQ(parse_server_cfg("set rconPassword \"\"\nset sv_rconPassword b").rcon_password(), "");
    EXPECT_EQ(parse_server_cfg("set rconPassword a\nset rconpassword b").rcon_password(), "b");

    EXPECT_EQ(parse_server_cfg("set g_log a.log").game_log("/g/server.cfg"), "/g/a.log");
    EXPECT_EQ(parse_server_cfg("set g_log /l/a.log").game_log("/g/server.cfg"), "/l/a.log");
    EXPECT_EQ(parse_server_cfg("set g_log a.log").game_log("server.cfg"), "a.log");
    EXPECT_EQ(parse_server_cfg("set g_log \"\"").game_log("/g/server.cfg"), std::nullopt);
}

TEST(ConfigChecks, offer_fixes_for_an_empty_file) {
    EXPECT_THAT(
        findings(""),
        ElementsAre(
            "error: g_log is not set. The bot requires game logging to be enabled. "
            "[g_log=games.log]",
            R"(error: g_logsync is not set. Must be "1" for real-time log reading. [g_logsync=1])",
            "ok: Log roll is disabled (recommended).",
            R"(warning: sv_strictAuth not set. Recommend "1" for player auth tracking. )"
            "[sv_strictAuth=1]",
            "error: No RCON password set. The bot requires RCON to manage the server."));
}

TEST(ConfigChecks, compare_values_as_text) {
    const std::pair<std::string, std::string> cases[] = {
        {"set g_log a.log", R"(ok: Game log enabled: "a.log")"},
        {"set g_logsync 1", "ok: Log sync is enabled (writes flushed immediately)."},
        {"set g_logsync 01",
         R"(error: g_logsync is "01" but must be "1" for real-time log reading. [g_logsync=1])"},
        {"set g_logroll {}",
         R"(warning: g_logroll is "{}". Recommend "0" to prevent log rotation issues. )"
         "[g_logroll=0]"},
        {"set rconPassword x", "ok: RCON password is set."},
        {"set g_gametype 11", "info: Game type: Gun Game (11)"},
        {"set g_gametype 04", "info: Game type: Unknown (04)"},
    };
    for (const auto& [line, finding] : cases) EXPECT_THAT(findings(line), Contains(finding));
}

}  // namespace
}  // namespace qv::gamefiles
