#include "update/live_settings.h"

#include <gtest/gtest.h>

#include "base/file.h"
#include "support/temp_dir.h"

namespace qv::update {
namespace {

class UpdateSettings : public testing::Test {
protected:
    void write_config(const std::string& update_table) const {
        replace_file(path_, R"(
quorvane = {bot_name = "b", database = "sqlite://b.db", logfile = ""}
server = {public_ip = "127.0.0.1", port = 1, rcon_password = "x"}
)" + update_table);
    }

    UpdateSection after_restart() const {
        UpdateSection settings = QuorvaneConfig::from_file(path_).update;
        migrate_legacy_switch(settings, path_);
        return settings;
    }

    test::TempDir directory_;
    const std::filesystem::path path_ = directory_ / "qv.toml";
};

TEST_F(UpdateSettings, from_the_master_survive_a_restart) {
    write_config("");
    LiveSettings live({});
    live.adopt({"dev", 120, false}, RunMode::Client, path_);

    for (const UpdateSection& settings : {live.get(), after_restart()}) {
        EXPECT_EQ(settings.channel, "dev");
        EXPECT_EQ(settings.check_interval, 120u);
        EXPECT_FALSE(settings.enabled);
    }
}

TEST_F(UpdateSettings, disabled_by_an_old_installer_are_enabled) {
    write_config("update = {enabled = false}");
    EXPECT_TRUE(after_restart().enabled);
}

TEST_F(UpdateSettings, that_are_unusable_are_not_adopted) {
    write_config("");
    LiveSettings live({});
    live.adopt({"nightly", 59, {}}, RunMode::Client, path_);
    EXPECT_EQ(live.get().channel, "beta");
    EXPECT_EQ(live.get().check_interval, 3600u);

    live.adopt({"", 0, {}}, RunMode::Hub, path_);
    EXPECT_EQ(after_restart().check_interval, 60u);
}

}  // namespace
}  // namespace qv::update
