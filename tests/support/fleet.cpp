#include "support/fleet.h"

#include <csignal>
#include <utility>

#include "base/error.h"
#include "base/file.h"
#include "base/random.h"
#include "config/toml_text.h"
#include "support/free_port.h"
#include "support/paths.h"

namespace qv::test {
namespace {

// The keys that [client] and [hub] have in common.
Json link_table(const MasterProcess& master, const Paired& paired) {
    return {{"master_url", master.sync_url()},
            {"tls_cert", paired.files.certificate},
            {"tls_key", paired.files.key},
            {"ca_cert", master.certificates().ca()}};
}

Json successful(const ApiResponse& response) {
    if (response.status != 200)
        throw Error("pairing failed: {} {}", response.status, response.body);
    return response.json();
}

}  // namespace

FleetProcess::FleetProcess(std::string mode, std::string ready_message)
    : mode_(std::move(mode)), ready_message_(std::move(ready_message)) {}

std::string FleetProcess::database() const {
    return "sqlite://" + (directory_ / "quorvane.db").string();
}

void FleetProcess::write_config(const Json& tables, const Json& overrides) const {
    Json file = {
        {"quorvane", {{"bot_name", "Quorvane"}, {"database", database()}, {"logfile", ""}}},
        {"server", {{"public_ip", ""}, {"port", 0}, {"rcon_password", ""}}},
        // Bots and hubs switch updates on by themselves, so the URL must not leave this machine.
        {"update", {{"enabled", false}, {"url", "http://127.0.0.1:1"}}},
        {"map_repo", {{"enabled", false}}}};
    file.merge_patch(tables);
    file.merge_patch(overrides);
    replace_file(config_path(), toml_text(file));
}

void FleetProcess::launch() {
    program_.reset();
    program_ = std::make_unique<Program>(
        std::vector<std::string>{"/usr/bin/env", "-C", directory(), "HOME=" + directory().string(),
                                 quorvane_executable(), "--mode", mode_, config_path()});
}

void FleetProcess::start() {
    launch();
    expect_output(ready_message_);
}

int FleetProcess::stop() {
    program_->signal(SIGTERM);
    return program_->wait();
}

int FleetProcess::kill() {
    program_->signal(SIGKILL);
    return program_->wait();
}

void FleetProcess::restart() {
    stop();
    start();
}

void FleetProcess::expect_output(std::string_view text) const {
    if (program_->wait_for(text, std::chrono::seconds(60))) return;
    throw Error("the {} did not print \"{}\":\n{}", mode_, text, program_->output());
}

MasterProcess::MasterProcess(const Json& overrides)
    : FleetProcess("master", "Web interface started"),
      web_port_(overrides.value(Json::json_pointer("/web/port"), free_port())),
      sync_port_(free_port()) {
    const Certificates::Pair own = certificates_.issue("master");
    write_config({{"server", {{"public_ip", "127.0.0.1"}}},
                  {"web",
                   {{"enabled", true},
                    {"bind_address", "127.0.0.1"},
                    {"port", web_port_},
                    {"jwt_secret", random_text(32)},
                    {"admin_password", admin_password}}},
                  {"master",
                   {{"bind_address", "127.0.0.1"},
                    {"port", sync_port_},
                    {"tls_cert", own.certificate},
                    {"tls_key", own.key},
                    {"ca_cert", certificates_.ca()},
                    {"ca_key", certificates_.ca_key()}}}},
                 overrides);
    start();
    expect_output("Master server running");
}

std::string MasterProcess::web_url() const {
    return fmt::format("http://127.0.0.1:{}", web_port_);
}

std::string MasterProcess::sync_url() const {
    return fmt::format("https://127.0.0.1:{}", sync_port_);
}

const ApiClient& MasterProcess::api() {
    if (!api_) {
        ApiClient client(web_url() + "/api/v1");
        client.sign_in("admin", admin_password);
        api_ = std::move(client);
    }
    return *api_;
}

ApiClient MasterProcess::internal_api(const Certificates::Pair& files) const {
    return ApiClient(sync_url() + "/internal", {"--cacert", certificates_.ca(), "--cert",
                                                files.certificate, "--key", files.key});
}

Paired MasterProcess::pair(const std::string& name, std::string_view kind,
                           const std::filesystem::path& directory) {
    const Json enabled = successful(api().post("/pairing/enable"));
    const Json answer = successful(
        ApiClient(web_url() + "/api/v1")
            .post("/pairing/pair",
                  {{"token", enabled["token"]}, {"server_name", name}, {"client_kind", kind}}));
    const std::int64_t id = answer["server_id"];
    const std::string stem = directory / fmt::format("{}-{}", kind, id);
    const Paired paired{id, {stem + ".pem", stem + ".key"}};
    replace_file(paired.files.certificate, answer["client_cert"].get<std::string>());
    replace_file(paired.files.key, answer["client_key"].get<std::string>(), 0600);
    return paired;
}

BotProcess::BotProcess(MasterProcess& master, const std::string& name, const GameServer* game,
                       const Json& overrides)
    : FleetProcess("client", "Registered with master") {
    const Paired paired = master.pair(name, "server", directory());
    id_ = paired.id;
    Json tables = {{"client", link_table(master, paired)}};
    tables["client"].update(
        {{"server_name", name}, {"sync_interval", 1}, {"heartbeat_interval", 1}});
    if (game) {
        tables["server"] = {{"public_ip", "127.0.0.1"},
                            {"port", game->port()},
                            {"rcon_password", game->password()},
                            {"game_log", game->log_path()},
                            {"delay", 0.05}};
    }
    write_config(tables, overrides);
    start();
    if (game) expect_output("Log tailer active");
}

HubProcess::HubProcess(MasterProcess& master, const std::string& name, const Json& overrides)
    : FleetProcess("hub", "Hub registered with master") {
    const Paired paired = master.pair(name, "hub", directory());
    id_ = paired.id;
    Json hub = link_table(master, paired);
    hub.update({{"hub_name", name},
                {"clients_root", directory() / "clients"},
                {"urt_install_root", directory() / "urbanterror"},
                {"heartbeat_interval", 5}});
    write_config({{"hub", hub}}, overrides);
    start();
}

}  // namespace qv::test
