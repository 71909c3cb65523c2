#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/file.h"
#include "base/process.h"
#include "base/text.h"
#include "model/maps.h"
#include "storage/create_storage.h"
#include "storage/dsn.h"
#include "storage/mysql/connection.h"
#include "support/eventually.h"
#include "support/fleet.h"
#include "support/mariadb.h"

// The executable as a master; curl plays its bots and hubs.
namespace qv::test {
namespace {

using testing::HasSubstr;
using testing::Not;

std::string openssl_fingerprint(const std::filesystem::path& certificate) {
    const std::string line =
        run_process({"openssl", "x509", "-in", certificate, "-noout", "-fingerprint", "-sha256"})
            .output;
    return std::string(trim(line.substr(line.find('=') + 1)));
}

Json registration(const Certificates::Pair& files) {
    return {{"server_name", "alpha"},
            {"address", "192.0.2.1"},
            {"port", 27960},
            {"cert_fingerprint", openssl_fingerprint(files.certificate)}};
}

Json hub_registration(const Certificates::Pair& files) {
    Json body =
        Json::parse(R"({"hub_name": "edge", "address": "", "version": "1", "build_hash": "b",
        "host_info": {"hostname": "h", "os": "o", "kernel": "k", "cpu_model": "c", "cpu_cores": 2,
                      "total_ram_bytes": 1, "disk_total_bytes": 1}})");
    body["cert_fingerprint"] = openssl_fingerprint(files.certificate);
    return body;
}

TEST(MasterMode, a_bot_registers_and_is_asked_for_its_maps) {
    MasterProcess master;
    const auto files = master.certificates().issue("bot");
    const ApiClient bot = master.internal_api(files);
    EXPECT_EQ(bot.post("/register", registration(files)).body,
              R"({"server_id":1,"config_version":0})");

    const Json config = {{"server_id", 1}, {"config_json", "{}"}, {"config_version", 4}};
    EXPECT_EQ(bot.put("/config/1", config).status, 200);
    EXPECT_EQ(bot.get("/config/1").json(), config);
    const Json heartbeat = {
        {"server_id", 1}, {"status", "online"}, {"player_count", 3}, {"max_clients", 16}};
    EXPECT_EQ(bot.post("/heartbeat", heartbeat).body,
              R"({"ok":true,"config_version":4,"pending_global_bans":[],"update_channel":"beta",)"
              R"("update_interval":3600,"update_enabled":true})");

    Json requests;
    ASSERT_TRUE(eventually([&] {
        requests = bot.get("/requests/1").json()["requests"];
        return !requests.empty();
    }));
    EXPECT_EQ(requests[0]["request"]["request_type"], "ListMaps");
    const Json answer = {
        {"request_id", requests[0]["request_id"]},
        {"response", {{"response_type", "MapList"}, {"data", {{"maps", {"ut4_casa"}}}}}}};
    EXPECT_EQ(
        master.internal_api(master.certificates().issue("other")).post("/responses", answer).status,
        403);
    EXPECT_EQ(bot.post("/responses", answer).status, 200);
    master.expect_output("map-scan: refreshed installed maps");

    EXPECT_EQ(master.stop(), 0);
    EXPECT_THAT(master.program().output(), HasSubstr("Master server shutdown complete"));
    EXPECT_EQ(create_storage(master.database())->list_server_maps(1).at(0).map_name, "ut4_casa");
}

TEST(MasterMode, a_paired_hub_mints_a_certificate_that_registers_as_the_minted_server) {
    MasterProcess master;
    const TempDir directory;
    const Paired first = master.pair("first", "server", directory.path());
    EXPECT_EQ(master.internal_api(first.files).post("/register", registration(first.files)).json(),
              Json({{"server_id", first.id}, {"config_version", 1}}));

    const Paired paired = master.pair("edge", "hub", directory.path());
    const ApiClient hub = master.internal_api(paired.files);
    EXPECT_EQ(hub.post("/hub/register", hub_registration(paired.files)).json()["hub_id"],
              paired.id);
    Json minted = hub.post("/hub/mint-client-cert", {{"hub_id", paired.id},
                                                     {"slug", "ctf"},
                                                     {"server_name", "CTF"},
                                                     {"address", "203.0.113.10"},
                                                     {"port", 27961},
                                                     {"rcon_password", "minted-secret"}})
                      .json();
    EXPECT_EQ(minted["master_sync_url"], master.sync_url());
    EXPECT_EQ(minted["server_id"], 2);

    const Certificates::Pair files{directory / "minted.pem", directory / "minted.key"};
    replace_file(files.certificate, minted["client_cert"].get<std::string>());
    replace_file(files.key, minted["client_key"].get<std::string>());
    replace_file(directory / "ca.pem", minted["ca_cert"].get<std::string>());
    EXPECT_EQ(run_process({"openssl", "verify", "-CAfile", directory / "ca.pem", files.certificate})
                  .status,
              0);

    master.restart();
    master.expect_output("Master server running");
    const ApiClient bot = master.internal_api(files);
    EXPECT_EQ(bot.post("/register", registration(files)).json()["server_id"], 2);
    EXPECT_THAT(bot.get("/config/2").body, HasSubstr("minted-secret"));
    EXPECT_EQ(hub.get("/config/2").status, 403);
    EXPECT_EQ(bot.post("/hub/register", hub_registration(files)).status, 403);
    EXPECT_THAT(master.program().output(), Not(HasSubstr("minted-secret")));
}

TEST(MasterMode, a_restart_in_a_transaction_leaves_no_lock_on_mariadb) {
    const std::string dsn = MariaDb::shared().new_database();
    MasterProcess master(Json{{"quorvane", {{"database", dsn}}}});
    const ApiClient& api = master.api();
    const Paired server = master.pair("alpha", "server", master.directory());

    // The master waits in a transaction for the row that this one has locked.
    sql::MysqlConnection other(parse_dsn(dsn));
    other.begin();
    other.run_once("UPDATE servers SET name = 'first'");
    const std::jthread change(
        [&] { api.put(fmt::format("/servers/{}/plugins/afk", server.id), {{"enabled", false}}); });
    ASSERT_TRUE(eventually([&] {
        return other.one<int>(
                   "SELECT COUNT(*) FROM information_schema.processlist "
                   "WHERE info LIKE '%FOR UPDATE'") == 1;
    }));
    const auto end_of_output = master.program().output().size();
    api.post("/server/restart");
    ASSERT_TRUE(eventually([&] {
        return master.program().output().find("Run mode", end_of_output) != std::string::npos;
    }));
    other.commit();
    EXPECT_NO_THROW(other.run_once("UPDATE servers SET name = 'second'"));
}

TEST(MasterMode, keeps_its_web_interface_when_the_internal_api_cannot_start) {
    MasterProcess master(Json{{"master", {{"tls_key", "missing.key"}}}});
    EXPECT_THAT(master.program().output(), HasSubstr("Master internal API failed"));
    EXPECT_EQ(master.api().get("/auth/me").status, 200);
}

}  // namespace
}  // namespace qv::test
