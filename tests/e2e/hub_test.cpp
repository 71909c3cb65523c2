#include <gmock/gmock.h>

#include "base/directory.h"
#include "base/file.h"
#include "config/config.h"
#include "model/fleet.h"
#include "storage/create_storage.h"
#include "storage/storage.h"
#include "support/eventually.h"
#include "support/fake_systemd.h"
#include "support/fleet.h"
#include "support/paths.h"
#include "support/update_server.h"

namespace qv::test {
namespace {

TEST(HubMode, reports_its_host_and_keeps_the_masters_update_settings) {
    const FakeSystemd systemd;
    MasterProcess master;
    const auto storage = create_storage(master.database());
    HubProcess hub(master, "edge", {{"hub", {{"clients_root", "bots"}}}});

    EXPECT_TRUE(eventually([&] { return !storage->get_host_metrics(hub.id(), Time()).empty(); }));
    EXPECT_EQ(storage->get_hub(hub.id()).value().status, "online");
    EXPECT_GT(storage->get_host_info(hub.id()).value().total_ram_bytes, 0u);

    storage->set_hub_update_enabled(hub.id(), false);
    storage->set_hub_update_channel(hub.id(), "dev");
    const auto saved = [&] { return QuorvaneConfig::from_file(hub.config_path()).update; };
    EXPECT_TRUE(eventually([&] { return saved().channel == "dev" && !saved().enabled; }));
    EXPECT_EQ(hub.stop(), 0);

    create_directory_tree(hub.directory() / "bots/alpha");
    hub.start();
    EXPECT_THAT(hub.program().output(), testing::Not(testing::HasSubstr("Migrated legacy")));
    EXPECT_FALSE(saved().enabled);
    EXPECT_THAT(read_file(systemd.unit_dir() / "qv-client@alpha.service.d/install.conf"),
                testing::HasSubstr("QV_CONF=" + (hub.directory() / "bots/alpha/qv.toml").string()));
}

TEST(HubMode, answers_a_forced_update_and_then_runs_the_new_build) {
    const UpdateServer updates;
    const TempDir directory;
    write_fake_build(directory / "new");
    updates.publish(directory / "new");
    MasterProcess master(Json{{"update", {{"url", updates.url()}}}});
    HubProcess hub(master, "edge");
    hub.stop();

    // The update replaces the file that the hub runs.
    const std::string executable = directory / "quorvane";
    std::filesystem::copy_file(quorvane_executable(), executable);
    const Program copy({executable, "--mode", "hub", hub.config_path()});
    ASSERT_TRUE(copy.wait_for("Hub registered", std::chrono::seconds(60))) << copy.output();

    const Json result = master.api().post(fmt::format("/hubs/{}/force-update", hub.id())).json();
    EXPECT_EQ(result["data"]["target_build"], fake_build_id) << result;
    EXPECT_TRUE(copy.wait_for(fmt::format("fake build: pid={} args=--mode hub", copy.pid()),
                              std::chrono::seconds(60)))
        << copy.output();
}

}  // namespace
}  // namespace qv::test
