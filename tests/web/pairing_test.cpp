#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/file.h"
#include "base/log.h"
#include "net/certificates.h"
#include "support/certificates.h"
#include "web_app.h"

namespace qv::web {
namespace {

using testing::HasSubstr;

class Pairing : public testing::Test {
protected:
    Pairing() {
        replace_file(app.state.config_path, config_text);
        app.as("admin");
    }

    Response post(const std::string& route, const Json& body = Json::object()) const {
        return app.post("/api/v1/pairing/" + route, body.dump());
    }

    std::string enable() const { return Json::parse(post("enable").body)["token"]; }

    Response pair(const std::string& token, const std::string& kind = "server") const {
        return post("pair", {{"token", token}, {"server_name", "alpha"}, {"client_kind", kind}});
    }

    static constexpr std::string_view base_config =
        "[quorvane]\nbot_name = 'b'\ndatabase = ''\nlogfile = ''\n"
        "[server]\npublic_ip = '192.0.2.1'\nport = 0\nrcon_password = ''\n";

    test::Certificates ca;
    const std::string config_text =
        fmt::format("{}[master]\ntls_cert = 'c'\ntls_key = 'k'\nca_cert = '{}'\nca_key = '{}'\n",
                    base_config, ca.ca().string(), ca.ca_key().string());
    WebApp app{WebApp::Mode::Master, QuorvaneConfig::from_text(config_text)};
};

TEST_F(Pairing, one_token_pairs_bots_and_hubs_under_their_certificates) {
    const std::string token = enable();
    Json bot = Json::parse(pair(token).body);
    EXPECT_FALSE(bot.contains("hub_id"));
    EXPECT_EQ(bot["master_sync_url"], "https://192.0.2.1:9443");
    replace_file(app.directory / "bot.pem", bot["client_cert"].get<std::string>());
    const auto server =
        app.storage->get_server_by_fingerprint(net::cert_fingerprint(app.directory / "bot.pem"));
    EXPECT_EQ(bot["server_id"], server.value().id);

    const AuditEntry entry = app.storage->get_audit_log(1, 0).at(0);
    EXPECT_EQ(entry.detail,
              "Client 'alpha' (pending configuration) paired via quick-connect, assigned id=1");
    EXPECT_EQ(entry.admin_user_id, std::nullopt);

    Json hub = Json::parse(pair(token, "hub").body);
    EXPECT_EQ(hub["hub_id"], app.storage->get_hubs().at(0).id);
    EXPECT_EQ(hub["server_id"], hub["hub_id"]);
}

TEST_F(Pairing, rejects_a_replaced_or_revoked_token) {
    const std::string first = enable();
    const std::string second = enable();
    for (const std::string& wrong : {first, second.substr(0, 31), second + "x", std::string()}) {
        EXPECT_EQ(pair(wrong).status, 401);
    }
    EXPECT_EQ(post("disable").body, R"({"ok":true})");
    EXPECT_EQ(pair(second).status, 403);
    EXPECT_THAT(read_file(app.state.config_path), Not(HasSubstr(second)));
    EXPECT_TRUE(app.storage->get_servers().empty());
}

TEST_F(Pairing, a_wrong_token_logs_little) {
    enable();
    const log::Capture log;
    const std::string huge(100'000, '\x7f');
    EXPECT_EQ(post("pair", {{"token", huge}, {"server_name", huge}, {"address", huge}}).status,
              401);
    EXPECT_THAT(log.text(), HasSubstr("invalid token"));
    EXPECT_LT(log.text().size(), 600U);
}

TEST_F(Pairing, the_file_decides_on_every_request) {
    for (const auto& [key, value, status, text] :
         std::vector<std::tuple<std::string, std::string, int, std::string>>{
             {"quick_connect_token", "", 403, "No quick-connect token configured"},
             {"quick_connect_expiry", "2020-01-01T02:00:00+02:00", 401, "token has expired"},
             {"quick_connect_expiry", "never", 200, "client_key"},
             {"ca_key", ca.ca(), 500, "Failed to generate client cert: "},
             {"ca_key", "/missing", 500, "Failed to read CA key: "}}) {
        const std::string token = enable();
        rewrite_config(app.state.config_path, [&](Json& file) { file["master"][key] = value; });
        const Response response = pair(key == "quick_connect_token" ? value : token);
        EXPECT_EQ(response.status, status) << key;
        EXPECT_THAT(response.body, HasSubstr(text));
    }
}

TEST_F(Pairing, enabling_fails_when_the_token_could_not_work) {
    EXPECT_EQ(WebApp().as("admin").post("/api/v1/pairing/enable", "{}").status, 400);
    EXPECT_EQ(post("enable", {{"expiry_minutes", UINT64_MAX}}).status, 400);
    EXPECT_EQ(post("enable", {{"expiry_minutes", 200'000'000}}).status, 400);
    replace_file(app.state.config_path, base_config);
    EXPECT_EQ(post("enable").status, 500);
}

TEST_F(Pairing, a_failure_to_persist_names_its_step) {
    const std::filesystem::path file = app.state.config_path;
    replace_file(file, "[broken");
    EXPECT_THAT(post("enable").body, HasSubstr("Failed to persist config: parse config: "));
    std::filesystem::remove(file);
    EXPECT_THAT(post("disable").body, HasSubstr("Failed to persist config: read config: "));
}

}  // namespace
}  // namespace qv::web
