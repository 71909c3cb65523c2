#include "base/build_id.h"
#include "base/directory.h"
#include "host/install_state.h"
#include "running_hub.h"

namespace qv::hub {
namespace {

using namespace sync::hub_action;
using testing::ElementsAre;
using testing::StartsWith;
using HubLoop = test::RunningHub;

TEST_F(HubLoop, sends_host_information_once_after_each_registration) {
    master.fail_next("register", 2);
    master.fail_next("heartbeat", 1);
    start();
    ASSERT_TRUE(test::eventually([&] { return master.received("heartbeat").size() >= 3; }));

    EXPECT_EQ(master.received("register").size(), 4u);
    const auto heartbeats = master.received("heartbeat");
    EXPECT_EQ(heartbeats[1]["hub_id"], 7);
    EXPECT_TRUE(heartbeats[1]["host_info"].is_object());
    EXPECT_TRUE(heartbeats[2].value("host_info", Json()).is_null());
}

TEST_F(HubLoop, refreshes_and_reports_the_installed_bots) {
    for (const char* name : {"alpha", ".cache", "lost+found"}) {
        create_directory_tree(root / "clients" / name);
    }
    start();
    ASSERT_TRUE(test::eventually([&] { return !master.received("heartbeat").empty(); }));

    EXPECT_EQ(master.received("heartbeat")[0]["clients"],
              Json::parse(R"([{"slug": "alpha", "systemd_state": "inactive"}])"));
    EXPECT_THAT(
        systemd.take_sudo_commands(),
        ElementsAre("install -d -m 0755 UNITS/qv-client@alpha.service.d",
                    "tee UNITS/qv-client@alpha.service.d/install.conf", "systemctl daemon-reload"));

    const auto state = host::install_state_path(root / "clients/alpha");
    EXPECT_EQ(host::read_install_state(state).value().slug, "alpha");

    HubSection settings;
    settings.clients_root = root / "clients";
    const ClientManager clients(settings, systemd.unit_dir());
    clients.refresh_drop_ins();
    clients.restart_all();
    EXPECT_THAT(systemd.take_sudo_commands(),
                ElementsAre("systemctl restart qv-client@alpha.service"));
}

TEST_F(HubLoop, does_nothing_else_until_the_master_accepts_a_result) {
    master.fail_next("responses", 7);
    perform_all({GetHubVersion{}, SuggestPort{}});
    const std::size_t heartbeats = master.received("heartbeat").size();
    ASSERT_TRUE(test::eventually([&] { return master.received("heartbeat").size() > heartbeats; }));

    const auto posts = master.received("responses");
    ASSERT_EQ(posts.size(), 9u);
    EXPECT_EQ(posts[0], posts[7]);
    EXPECT_NE(posts[0]["action_id"], posts[8]["action_id"]);
    EXPECT_EQ(master.received("register").size(), 1u);
}

TEST_F(HubLoop, answers_the_rest_of_the_batch_as_failed_before_it_restarts) {
    const auto results = perform_all({Restart{}, StopClient{"alpha"}});
    EXPECT_TRUE(results[0].ok);
    EXPECT_FALSE(results[1].ok);
    EXPECT_TRUE(test::eventually([&] { return has_exited.load(); }));
    EXPECT_THAT(systemd.take_sudo_commands(), testing::IsEmpty());
}

TEST_F(HubLoop, self_removal_lists_the_bots_that_it_could_not_remove) {
    succeed(InstallClient{"alpha", "Alpha", game});
    succeed(InstallClient{"beta", "Beta"});
    systemd.refuse("--now qv-client@beta");

    const auto result = perform(SelfUninstall{true, "https://updates.invalid"});
    EXPECT_THAT(result.message,
                StartsWith("Hub self-uninstall dispatched. Removed 1 sub-client(s), 1 failed. "));
    EXPECT_EQ(result.data.value()["removed_clients"], Json{"alpha"});
    EXPECT_EQ(result.data.value()["failed_clients"], Json{"beta"});
    EXPECT_FALSE(path_exists(root / "games/alpha"));
    EXPECT_TRUE(test::eventually([&] { return has_exited.load(); }));
}

TEST_F(HubLoop, a_refused_self_removal_deletes_nothing) {
    succeed(InstallClient{"alpha", "Alpha", game});
    const auto files = test::list_tree(root.path());

    EXPECT_THAT(failure(SelfUninstall{true, "http://updates.invalid"}),
                StartsWith(std::string(SelfUninstall::refused)));
    EXPECT_EQ(test::list_tree(root.path()), files);
    EXPECT_TRUE(systemd.is_active("urt@alpha.service"));
    succeed(GetHubVersion{});
}

TEST_F(HubLoop, a_forced_update_reports_the_result_of_its_check) {
    const auto manifest = [&](std::string_view build) {
        const Json binary = {
            {"url", web.url("/missing")}, {"sha256", std::string(64, '0')}, {"size", 9}};
        return Json{{"version", "9.0.0"},
                    {"build_hash", build},
                    {"git_commit", ""},
                    {"released_at", ""},
                    {"platforms", {{platform, binary}}}}
            .dump();
    };
    const test::StaticServer updates(
        {{"/beta/latest.json", manifest(build_hash())}, {"/dev/latest.json", manifest("next")}});

    EXPECT_EQ(succeed(ForceUpdate{})["response_type"], "Error");
    EXPECT_EQ(succeed(ForceUpdate{updates.url("")})["response_type"], "AlreadyUpToDate");
    EXPECT_EQ(succeed(ForceUpdate{updates.url(""), "dev"})["target_build"], "next");
    EXPECT_TRUE(test::eventually([&] { return !web.requests().empty(); }));
}

}  // namespace
}  // namespace qv::hub
