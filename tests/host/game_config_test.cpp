#include "host/game_config.h"

#include <gmock/gmock.h>

#include "base/error.h"
#include "base/file.h"
#include "base/text.h"
#include "support/game_host.h"
#include "support/temp_dir.h"

namespace qv::host {
namespace {

using sync::GameServerWizardParams;
using testing::HasSubstr;

GameServerWizardParams valid_params() {
    return {"/srv/a", "Alpha", " 127.0.0.5 ", 27961, "secret", " ctf ", 16, "referee"};
}

TEST(ServerCfg, holds_the_settings) {
    const std::string text = generate_server_cfg(valid_params(), "The \"A\" team");
    EXPECT_EQ(lines(text).size(), 105u);
    EXPECT_THAT(lines(text),
                testing::IsSupersetOf({
                    R"(set sv_hostname              "Alpha")",
                    R"(set sv_joinmessage           "^2Welcome to The 'A' team — managed by QV")",
                    R"(set net_port                 27961)",
                    R"(set net_ip                   "127.0.0.5")",
                    R"(set sv_maxclients            16)",
                    R"(set rconPassword             "secret")",
                    R"(set sv_rconPassword          "secret")",
                    R"(set auth_owners                "referee")",
                    R"(set g_gametype               7)",
                }));
}

TEST(ServerCfg, values_cannot_inject_placeholders_or_commands) {
    GameServerWizardParams params = valid_params();
    params.hostname = "{{RCON_PASSWORD}}";
    params.public_ip = "1.2.3.4\nquit";
    params.admin_password = "a\"; quit";
    const std::string text = generate_server_cfg(params, "name\nquit");
    EXPECT_THAT(text, HasSubstr("sv_hostname              \"{{RCON_PASSWORD}}\""));
    EXPECT_THAT(text, HasSubstr("Welcome to name quit"));
    EXPECT_THAT(text, HasSubstr("\n// set net_ip "));
    EXPECT_THAT(text, HasSubstr("\n// set auth_owners "));
    EXPECT_EQ(lines(text).size(), 105u);
}

TEST(ServerCfg, refuses_unusable_settings) {
    const std::pair<void (*)(GameServerWizardParams&), const char*> cases[] = {
        {[](auto& params) { params = {}; }, "rcon_password must not be empty"},
        {[](auto& params) { params.rcon_password = "a\"b"; }, "rcon_password contains"},
        {[](auto& params) { params.rcon_password = "a b"; }, "cannot receive"},
        {[](auto& params) { params.rcon_password = "100%"; }, "cannot receive"},
        {[](auto& params) { params.rcon_password = "sécret"; }, "cannot receive"},
        {[](auto& params) { params.hostname = "a\rb"; }, "hostname contains"},
        {[](auto& params) { params.max_clients = 1; }, "between 2 and 64, got 1"},
        {[](auto& params) { params.max_clients = 65; }, "between 2 and 64, got 65"},
        {[](auto& params) { params.game_mode = " 2"; }, "unknown game_mode ' 2'"},
    };
    for (const auto& [change, message] : cases) {
        GameServerWizardParams params = valid_params();
        change(params);
        EXPECT_THAT([&] { generate_server_cfg(params, ""); },
                    testing::ThrowsMessage<Error>(HasSubstr(message)));
    }
}

TEST(ServerCfg, replaces_only_server_cfg_and_makes_it_private) {
    const test::TempDir install;
    write_game_config(install.path(), "first");
    EXPECT_EQ(read_file(install / "q3ut4/mapcycle.txt").size(), 114u);
    EXPECT_EQ(read_file(install / "q3ut4/games.log"), "");

    std::filesystem::permissions(install / "q3ut4/server.cfg", std::filesystem::perms(0644));
    replace_file(install / "q3ut4/mapcycle.txt", "own maps");
    replace_file(install / "q3ut4/games.log", "history");
    write_game_config(install.path(), "second");
    EXPECT_EQ(read_file(install / "q3ut4/server.cfg"), "second");
    EXPECT_EQ(test::file_mode(install / "q3ut4/server.cfg"), 0600u);
    EXPECT_EQ(read_file(install / "q3ut4/mapcycle.txt"), "own maps");
    EXPECT_EQ(read_file(install / "q3ut4/games.log"), "history");
}

TEST(ServerCfg, keeps_each_earlier_text) {
    const test::TempDir install;
    const auto directory = install / "q3ut4";
    EXPECT_EQ(write_game_config(install.path(), "first"), std::nullopt);
    EXPECT_EQ(write_game_config(install.path(), "second"), directory / "server.cfg.old");
    EXPECT_EQ(write_game_config(install.path(), "first"), directory / "server.cfg.old2");
    EXPECT_EQ(write_game_config(install.path(), "third"), directory / "server.cfg.old");
    EXPECT_EQ(read_file(directory / "server.cfg.old"), "first");
    EXPECT_EQ(read_file(directory / "server.cfg.old2"), "second");
}

}  // namespace
}  // namespace qv::host
