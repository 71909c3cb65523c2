#include <gmock/gmock.h>

#include <csignal>
#include <list>
#include <thread>

#include "base/file.h"
#include "base/random.h"
#include "base/text.h"
#include "support/api_client.h"
#include "support/free_port.h"
#include "support/paths.h"
#include "support/program.h"
#include "support/update_server.h"

namespace qv {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;

class SelfUpdate : public testing::Test {
protected:
    SelfUpdate() {
        fs::copy_file(test::quorvane_executable(), old_build_);
        fs::create_hard_link(old_build_, executable_);
        test::write_fake_build(new_build_, 4'000'000);
        replace_file(config_, fmt::format(R"(
quorvane = {{bot_name = "b", database = "sqlite://:memory:", logfile = ""}}
server = {{public_ip = "127.0.0.1", port = 1, rcon_password = "x"}}
update = {{url = "{}"}}
)",
                                          server_.url()));
    }

    std::vector<std::string> command() const {
        return {executable_, config_, "--mode", "standalone"};
    }

    bool runs_the_new_build(const test::Program& bot) const {
        return bot.wait_for(
            fmt::format("fake build: pid={} args={} --mode standalone", bot.pid(), config_), 120s);
    }

    test::UpdateServer server_;
    test::TempDir directory_;
    const fs::path old_build_ = directory_ / "old";
    const fs::path new_build_ = directory_ / "new";
    const fs::path executable_ = directory_ / "quorvane";
    const std::string config_ = directory_ / "my config.toml";
};

TEST_F(SelfUpdate, five_running_bots_on_one_file_download_once_and_keep_pid_and_arguments) {
    std::list<test::Program> bots;
    for (int i = 0; i < 5; ++i) bots.emplace_back(command());
    for (const auto& bot : bots) ASSERT_TRUE(bot.wait_for("Startup update check failed", 60s));
    server_.publish(new_build_);

    int downloads = 0;
    for (const auto& bot : bots) {
        EXPECT_TRUE(runs_the_new_build(bot)) << bot.output();
        downloads += bot.output().find("Downloading update") != std::string::npos;
    }
    EXPECT_EQ(downloads, 1);
}

TEST_F(SelfUpdate, update_and_restart_from_the_browser_run_the_new_build) {
    const std::uint16_t port = test::free_port();
    replace_file(config_, read_file(config_) + fmt::format(R"(
web = {{enabled = true, bind_address = "127.0.0.1", port = {}, admin_password = "password"}})",
                                                           port));
    test::Program bot(command());
    ASSERT_TRUE(bot.wait_for("Web interface started", 60s)) << bot.output();
    test::ApiClient api(fmt::format("http://127.0.0.1:{}/api/v1", port));
    api.sign_in("admin", "password");
    EXPECT_EQ(api.post("/version/check").status, 502);

    server_.publish(new_build_);
    EXPECT_EQ(api.post("/version/check").json()["latest_build_hash"], test::fake_build_id);
    const auto is_audited = [&] {
        return api.get("/audit-log").body.find("update_applied") != std::string::npos;
    };
    const fs::path manifest = server_.directory() / "beta/latest.json";
    const std::string published = read_file(manifest);
    replace_file(manifest, replace_all(published, server_.url(), server_.url() + "/missing"));
    EXPECT_EQ(api.post("/version/update").status, 500);
    EXPECT_FALSE(is_audited());

    replace_file(manifest, published);
    EXPECT_EQ(api.post("/version/update").json()["status"], "applied");
    EXPECT_TRUE(is_audited());
    EXPECT_EQ(api.get("/version").json()["version"], "2.0.0");

    fs::rename(executable_, directory_ / "moved");
    EXPECT_EQ(api.post("/server/restart").status, 200);
    EXPECT_TRUE(bot.wait_for("Restart failed")) << bot.output();
    fs::rename(directory_ / "moved", executable_);
    EXPECT_EQ(api.post("/server/restart").status, 200);
    EXPECT_TRUE(runs_the_new_build(bot)) << bot.output();
}

TEST_F(SelfUpdate, does_not_restart_into_the_running_build_under_another_id) {
    server_.publish(old_build_);
    const fs::path manifest = server_.directory() / "beta/latest.json";
    replace_file(manifest, replace_all(read_file(manifest), "2.0.0-", "2.0.1-"));

    const test::Program bot(command());
    EXPECT_TRUE(bot.wait_for("Starting in STANDALONE mode", 60s)) << bot.output();
    EXPECT_THAT(bot.output(), testing::Not(testing::HasSubstr("Restarting")));
}

TEST_F(SelfUpdate, leaves_a_complete_build_when_killed_at_any_moment) {
    server_.publish(new_build_);
    const test::Program undisturbed(command());
    ASSERT_TRUE(undisturbed.wait_for("Downloading update", 60s));
    const auto start = std::chrono::steady_clock::now();
    ASSERT_TRUE(runs_the_new_build(undisturbed));
    const std::chrono::nanoseconds duration = std::chrono::steady_clock::now() - start;

    const std::string new_content = read_file(new_build_);
    for (int round = 0; round < 50; ++round) {
        fs::remove(executable_);
        fs::create_hard_link(old_build_, executable_);
        test::Program bot(command());
        ASSERT_TRUE(bot.wait_for("Downloading update", 60s)) << bot.output();
        std::this_thread::sleep_for(duration * random_below(100) / 100);
        bot.signal(SIGKILL);
        bot.wait();
        ASSERT_TRUE(fs::equivalent(executable_, old_build_) ||
                    read_file(executable_) == new_content);
    }
}

}  // namespace
}  // namespace qv
