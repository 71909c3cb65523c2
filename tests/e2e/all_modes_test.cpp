#include <gmock/gmock.h>

#include <csignal>

#include "base/file.h"
#include "support/eventually.h"
#include "support/fleet.h"
#include "support/paths.h"

namespace qv {
namespace {

using namespace std::chrono_literals;

// CI also runs this against the release executable.
TEST(AllModes, run_together_and_carry_a_chat_line_and_a_kick) {
    test::MasterProcess master;
    test::GameServer managed_game;
    test::BotProcess client(master, "alpha", &managed_game);
    test::HubProcess hub(master, "host");

    test::GameServer own_game;
    const test::TempDir directory;
    replace_file(directory / "quorvane.toml", fmt::format(R"(
quorvane = {{bot_name = "b", database = "sqlite://{}", logfile = ""}}
server = {{public_ip = "127.0.0.1", port = {}, rcon_password = "{}"}}
)",
                                                          (directory / "quorvane.db").string(),
                                                          own_game.port(), own_game.password()));
    test::Program standalone({test::quorvane_executable(), directory / "quorvane.toml"});

    const auto api_shows = [&](const std::string& path, std::string_view text) {
        return test::eventually([&] { return master.api().get(path).body.find(text) != text.npos; },
                                60s);
    };
    const std::string server = fmt::format("/servers/{}", client.id());
    managed_game.join(3, {.name = "Rico"});
    managed_game.say(3, "hello from the game");
    EXPECT_TRUE(api_shows(server + "/chat", "hello from the game"));

    client.expect_output("Command channel to master is open");
    EXPECT_TRUE(test::eventually([&] {
        return master.api().post(server + "/kick", {{"cid", "3"}, {"reason", "bye"}}).status == 200;
    }));
    EXPECT_TRUE(managed_game.wait_for("clientkick 3", 60s));
    EXPECT_TRUE(api_shows("/hubs", R"("status":"online")"));

    ASSERT_TRUE(standalone.wait_for("Press Ctrl+C to stop", 60s)) << standalone.output();
    standalone.signal(SIGINT);
    EXPECT_EQ(standalone.wait(), 0) << standalone.output();
    EXPECT_EQ(master.stop(), 0) << master.program().output();
}

}  // namespace
}  // namespace qv
