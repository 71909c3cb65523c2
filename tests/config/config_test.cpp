#include "config/config.h"

#include <gmock/gmock.h>

#include <tuple>

#include "base/error.h"
#include "base/file.h"
#include "base/log.h"
#include "base/pattern.h"
#include "base/text.h"
#include "model/fleet.h"
#include "record/json.h"
#include "record/log_text.h"
#include "record/toml.h"
#include "support/paths.h"

namespace qv {
namespace {

using testing::HasSubstr;
using testing::Not;

const std::string minimal = R"(
[quorvane]
bot_name = "b"
database = "sqlite://b.db"
logfile = ""
[server]
public_ip = "192.0.2.1"
port = 27960
rcon_password = "p"
)";

TEST(Config, uses_defaults_for_missing_keys) {
    const auto config = QuorvaneConfig::from_text(minimal);

    EXPECT_EQ(config.quorvane.bot_prefix, "^2QVX:^3");
    EXPECT_EQ(config.server.delay, 0.33);
    EXPECT_FALSE(config.server.rcon_port || config.server.game_log);
    EXPECT_FALSE(config.web.enabled);
    EXPECT_EQ(config.web.port, 2727);
    EXPECT_EQ(config.update.channel, "beta");
    EXPECT_EQ(config.update.check_interval, 3600u);
    EXPECT_EQ(config.map_repo.sources.size(), 2u);
    EXPECT_FALSE(config.master || config.client || config.hub);
    EXPECT_TRUE(config.plugins.empty());
}

TEST(Config, reads_the_plugin_entries_in_their_order) {
    const auto config = QuorvaneConfig::from_text(minimal + R"(
[[plugins]]
name = "spam"
enabled = false
[plugins.settings]
limits = [1, 2.5, { deep = true }]
[[plugins]]
name = "spam"
)");

    ASSERT_EQ(config.plugins.size(), 2u);
    EXPECT_FALSE(config.plugins[0].enabled);
    EXPECT_EQ(config.plugins[0].settings, Json::parse(R"({"limits": [1, 2.5, {"deep": true}]})"));
    EXPECT_TRUE(config.plugins[1].enabled);
    EXPECT_FALSE(config.plugins[1].settings);
}

// A thread that waits for one of these periods must neither spin nor overflow the clock.
TEST(Config, clamps_periods_with_a_warning) {
    const auto delay = [](const std::string& value) {
        return QuorvaneConfig::from_text(minimal + "delay = " + value).server.delay;
    };
    const log::Capture log;
    EXPECT_EQ(delay("1"), 1.0);
    EXPECT_EQ(log.text(), "");
    EXPECT_EQ(delay("-1"), 0.01);
    EXPECT_EQ(delay("0.0"), 0.01);
    EXPECT_EQ(delay("nan"), 0.01);
    EXPECT_EQ(delay("inf"), 60.0);
    EXPECT_THAT(log.text(), HasSubstr("WARN"));
    EXPECT_THAT(log.text(), HasSubstr("server.delay"));

    const auto config = QuorvaneConfig::from_text(minimal + R"(
[update]
check_interval = 9223372036854775807
[client]
master_url = ""
server_name = ""
tls_cert = ""
tls_key = ""
ca_cert = ""
sync_interval = 0
heartbeat_interval = 0
)");
    EXPECT_EQ(config.update.check_interval, 365u * 24 * 3600);
    EXPECT_EQ(config.client->sync_interval, 1u);
    EXPECT_EQ(config.client->heartbeat_interval, 1u);
}

TEST(Config, treats_an_empty_secret_as_absent) {
    const auto config = QuorvaneConfig::from_text(minimal + R"(
[web]
jwt_secret = ""
admin_password = ""
[master]
tls_cert = ""
tls_key = ""
ca_cert = ""
quick_connect_token = ""
)");
    EXPECT_FALSE(config.web.jwt_secret || config.web.admin_password);
    EXPECT_FALSE(config.master->quick_connect_token);
}

TEST(Config, has_a_json_form_with_every_key_and_a_log_text_without_secrets) {
    auto config = QuorvaneConfig::from_text(minimal + R"(
[web]
jwt_secret = "hush-1"
admin_password = "hush-2"
[[plugins]]
name = "x"
settings = { api_key = "hush-3" }
)");
    config.server.rcon_password = "hush-4";
    config.quorvane.database = "mysql://u:hush-5@h/d";

    const Json json = record::to_value(config);
    EXPECT_EQ(json["server"]["rcon_password"], "hush-4");
    EXPECT_TRUE(json["client"].is_null());
    EXPECT_TRUE(json["server"].contains("rcon_port"));
    EXPECT_THAT(record::log_text(config), Not(HasSubstr("hush")));
}

TEST(RunMode, is_read_in_any_case) {
    EXPECT_EQ(parse_run_mode("MASTER"), RunMode::Master);
    EXPECT_EQ(parse_run_mode("hub"), RunMode::Hub);
    EXPECT_THROW(parse_run_mode(" hub"), Error);
}

// Adds the keys of the record that the table lacks to `missing`.
template <class Section>
void collect_missing_keys(const Json& table, std::vector<std::string>& missing) {
    Section::table().fields.apply([&](const auto&... field) {
        const auto look = [&](std::string_view key) {
            if (!table.contains(key)) missing.emplace_back(key);
        };
        (look(field.key), ...);
    });
}

TEST(ExampleFile, loads_as_it_is_and_with_every_setting_in_use) {
    const std::string text = read_file(test::source_dir() + "/quorvane.example.toml");
    const auto config = QuorvaneConfig::from_text(text);
    EXPECT_FALSE(config.master || config.client || config.hub);

    std::string everything;
    for (const std::string_view line : lines(text)) {
        const bool is_setting =
            line.starts_with("# ") && (line.find(" = ") != line.npos || line.starts_with("# ["));
        everything += is_setting ? line.substr(2) : line;
        everything += '\n';
    }
    EXPECT_NO_THROW(QuorvaneConfig::from_text(everything).validate_for_mode(RunMode::Hub));

    const Json file = record::from_toml<Json>(everything);
    std::vector<std::string> missing;
    collect_missing_keys<QuorvaneConfig>(file, missing);
    collect_missing_keys<QuorvaneSection>(file["quorvane"], missing);
    collect_missing_keys<ServerSection>(file["server"], missing);
    collect_missing_keys<WebSection>(file["web"], missing);
    collect_missing_keys<UpdateSection>(file["update"], missing);
    collect_missing_keys<MasterSection>(file["master"], missing);
    collect_missing_keys<ClientSection>(file["client"], missing);
    collect_missing_keys<HubSection>(file["hub"], missing);
    collect_missing_keys<MapRepoSection>(file["map_repo"], missing);
    collect_missing_keys<AiBugSection>(file["aibug"], missing);
    collect_missing_keys<PluginConfig>(file["plugins"][0], missing);
    EXPECT_THAT(missing, testing::IsEmpty());
}

}  // namespace
}  // namespace qv
