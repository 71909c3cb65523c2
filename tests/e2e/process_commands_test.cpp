#include <gmock/gmock.h>

#include <cstdlib>
#include <string>
#include <string_view>

#include "base/file.h"
#include "support/game_server.h"
#include "support/paths.h"
#include "support/program.h"
#include "support/standalone_config.h"
#include "support/temp_dir.h"

// The chat commands that act on the process of the bot.
namespace qv {
namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;

class ProcessCommands : public testing::Test {
protected:
    ProcessCommands() { setenv("HOME", game_.log_path().parent_path().c_str(), 1); }

    void configure(std::string_view plugins) {
        const std::string database = "sqlite://" + (directory_ / "bot.db").string();
        const std::string game_log = "~/" + game_.log_path().filename().string();
        replace_file(file_, test::standalone_config(game_, database, game_log) + R"(
[web]
enabled = false
[[plugins]]
name = "spamcontrol"
enabled = false
[[plugins]]
name = "welcome"
enabled = false
[[plugins]]
name = "customcommands"
enabled = false
)" + std::string(plugins));
    }

    // Sends the command as the server's owner and returns the bot's reply.
    std::string ask(std::string_view command, std::chrono::seconds timeout = 20s) {
        game_.say(0, command);
        return game_.wait_for_any("tell 0 ", timeout);
    }

    test::TempDir directory_;
    const std::filesystem::path file_ = directory_ / "quorvane.toml";
    test::GameServer game_;
};

TEST_F(ProcessCommands, reload_rebuild_restart_and_shut_down) {
    configure("");
    test::Program bot({test::quorvane_executable(), file_.string()});
    ASSERT_TRUE(bot.wait_for("Log tailer active")) << bot.output();
    game_.join(0, {.name = "Owner"});
    EXPECT_EQ(ask("!iamgod"), "tell 0 ^2You are now a Super Admin");

    configure(
        "[[plugins]]\nname = \"admin\"\nsettings = { rules = [\"Be kind\"] }\nenabled = maybe");
    EXPECT_THAT(ask("!reconfig"), HasSubstr("^1Failed: ^7"));
    configure(
        "[[plugins]]\nname = \"admin\"\nsettings = { rules = [\"Be kind\"] }\n"
        "[[plugins]]\nname = \"poweradminurt\"\nenabled = false");
    EXPECT_EQ(ask("!reconfig"), "tell 0 ^7Settings reloaded");
    EXPECT_EQ(ask("!rules"), "tell 0 Be kind");
    game_.say(0, "!slap 0");

    game_.ignore("status");
    EXPECT_EQ(ask("!rebuild"), "tell 0 ^1Failed: ^7The game server did not list its players");
    game_.stop_ignoring();
    EXPECT_EQ(ask("!rebuild"), "tell 0 ^7Player list rebuilt: ^21 ^7player(s)");
    EXPECT_THAT(game_.commands("slap"), testing::IsEmpty());  // switched off since the reload

    EXPECT_EQ(ask("!restart"), "tell 0 ^7Restarting");
    ASSERT_TRUE(bot.wait_for("Quorvane shutdown complete"));
    for (int tries = 0; tries < 10 && ask("!time", 2s).empty(); ++tries) {
    }
    EXPECT_EQ(ask("!die"), "tell 0 ^7Shutting down");
    EXPECT_EQ(bot.wait(), 0);
}

}  // namespace
}  // namespace qv
