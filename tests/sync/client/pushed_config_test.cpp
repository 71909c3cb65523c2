#include "sync/client/pushed_config.h"

#include <gmock/gmock.h>

#include "base/error.h"
#include "base/file.h"
#include "record/json.h"
#include "support/temp_dir.h"

namespace qv::sync {
namespace {

class PushedConfig : public testing::Test {
protected:
    PushedConfig() {
        replace_file(path_, R"(
            quorvane = {bot_name = 'Old', database = 'sqlite://bot.db', logfile = ''}
            plugins = [{name = 'spree', settings = {min_spree = 3}}, {name = 'afk'}]
            [server]
            public_ip = '192.0.2.1'
            port = 27960
            rcon_ip = '127.0.0.1'
            rcon_password = 'own'
            game_log = 'games.log'
        )");
    }

    QuorvaneConfig apply(std::string_view payload) const {
        apply_pushed_config(path_, record::from_json<ServerConfigPayload>(payload));
        return QuorvaneConfig::from_file(path_);
    }

    test::TempDir directory_;
    const std::filesystem::path path_ = directory_ / "bot.toml";
};

TEST_F(PushedConfig, replaces_the_server_and_the_plugin_list) {
    const auto config = apply(R"({"address": "192.0.2.2", "port": 27961, "rcon_password": "new",
        "bot": {"bot_name": "New"},
        "plugins": [{"name": "tk", "enabled": false},
                    {"name": "adv", "settings": {"a": [null], "b": 18446744073709551615}}]})");
    EXPECT_EQ(config.server.public_ip, "192.0.2.2");
    EXPECT_EQ(config.server.rcon_password, "new");
    EXPECT_EQ(config.server.game_log, std::nullopt);
    EXPECT_EQ(config.server.rcon_ip, "127.0.0.1");
    EXPECT_EQ(config.quorvane.bot_name, "New");
    EXPECT_EQ(config.quorvane.database, "sqlite://bot.db");
    ASSERT_EQ(config.plugins.size(), 2U);
    EXPECT_FALSE(config.plugins[0].enabled);
    EXPECT_EQ(config.plugins[0].settings, std::nullopt);
    EXPECT_EQ(config.plugins[1].settings,
              Json::parse(R"({"a": [""], "b": 18446744073709551616.0})"));
}

TEST_F(PushedConfig, without_a_password_only_merges_plugins) {
    const auto config = apply(R"({"address": "", "port": 0, "rcon_password": "",
        "plugins": [{"name": "spree", "enabled": false}, {"name": "tk", "settings": {"x": 1}}]})");
    EXPECT_TRUE(is_configured(config.server));
    EXPECT_EQ(config.server.game_log, "games.log");
    ASSERT_EQ(config.plugins.size(), 3U);
    EXPECT_FALSE(config.plugins[0].enabled);
    EXPECT_EQ(config.plugins[0].settings, Json({{"min_spree", 3}}));
    EXPECT_EQ(config.plugins[2].settings, Json({{"x", 1}}));
}

TEST_F(PushedConfig, with_an_empty_list_removes_all_plugin_entries) {
    EXPECT_TRUE(apply(R"({"address": "a", "port": 1, "rcon_password": "p", "plugins": []})")
                    .plugins.empty());
}

TEST_F(PushedConfig, is_not_written_when_the_result_would_not_load) {
    replace_file(path_, "[server]\n");
    EXPECT_THROW(apply_pushed_config(path_, {"a", 1, "p"}), Error);
    EXPECT_EQ(read_file(path_), "[server]\n");
}

}  // namespace
}  // namespace qv::sync
