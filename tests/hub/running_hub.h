#pragma once

#include <gmock/gmock.h>

#include <atomic>
#include <map>

#include "base/error.h"
#include "base/file.h"
#include "base/guarded.h"
#include "base/random.h"
#include "base/thread.h"
#include "hub/orchestrator.h"
#include "net/http_server.h"
#include "record/json.h"
#include "support/certificates.h"
#include "support/eventually.h"
#include "support/fake_systemd.h"
#include "support/game_host.h"

namespace qv::test {

// The master's endpoints for hubs. It records every request and can fail on demand.
class ScriptedMaster {
public:
    const Certificates& certificates() const { return certificates_; }
    std::string url() const { return fmt::format("https://127.0.0.1:{}", server_.port()); }

    // The bodies posted to "/internal/hub/{endpoint}" so far.
    std::vector<Json> received(const std::string& endpoint) {
        return state_.change([&](State& state) { return state.received[endpoint]; });
    }
    // The next requests to the endpoint get the status 503.
    void fail_next(const std::string& endpoint, int count) {
        state_.change([&](State& state) { state.failures[endpoint] = count; });
    }
    void answer_next_heartbeat(const sync::HubHeartbeatResponse& response) {
        state_.change([&](State& state) { state.heartbeat = response; });
    }

private:
    struct State {
        std::map<std::string, std::vector<Json>> received;
        std::map<std::string, int> failures;
        sync::HubHeartbeatResponse heartbeat;
    };

    static net::Response respond(const net::Request& request, State& state) {
        const std::string endpoint = request.path.substr(std::string("/internal/hub/").size());
        state.received[endpoint].push_back(Json::parse(request.body));
        if (state.failures[endpoint]-- > 0) return net::Response::text(503, "try later");

        std::string body;
        if (endpoint == "register") body = record::to_json(sync::HubRegisterResponse{7});
        if (endpoint == "heartbeat") body = record::to_json(std::exchange(state.heartbeat, {}));
        if (endpoint == "mint-client-cert") {
            body =
                record::to_json(sync::MintClientCertResponse{42, "CA", "CERT", "KEY", "https://m"});
        }
        return net::Response::text(200, body);
    }

    const Certificates certificates_;
    const Certificates::Pair files_ = certificates_.issue("master");
    Guarded<State> state_;
    net::HttpServer server_{
        {.name = "master",
         .address = "127.0.0.1:0",
         .tls = net::TlsFiles{files_.certificate, files_.key, certificates_.ca()}},
        [this](const net::Request& request) {
            return state_.change([&](State& state) { return respond(request, state); });
        }};
};

// A hub on a thread, with short periods, a scripted master, a fake systemd and a game mirror.
class RunningHub : public testing::Test {
protected:
    void start() {
        const auto files = master.certificates().issue("hub");
        const HubSection settings{.master_url = master.url() + "//",
                                  .hub_name = "test-hub",
                                  .tls_cert = files.certificate,
                                  .tls_key = files.key,
                                  .ca_cert = master.certificates().ca(),
                                  .clients_root = std::filesystem::relative(root / "clients"),
                                  .urt_install_root = std::filesystem::relative(root / "games"),
                                  .qv_binary_path = {}};
        const auto brief = std::chrono::milliseconds(10);
        hub_.emplace(
            settings, config_dir / "hub.toml", update_settings,
            host::Environment{
                systemd.unit_dir(), {{web.url("/game.zip"), 100}}, {web.url("/ip")}, brief},
            hub::HubTiming{brief, std::chrono::hours(1), brief, brief});
        thread_ = start_thread("hub", [this](std::stop_token stop) {
            hub_->run(stop);
            has_exited = true;
        });
    }

    // Hands out the actions in one heartbeat response and waits for their results.
    std::vector<sync::HubResponse> perform_all(const std::vector<sync::HubAction>& actions) {
        sync::HubHeartbeatResponse response;
        for (const auto& action : actions) response.pending_actions.push_back({uuid4(), action});
        const std::size_t earlier = master.received("responses").size();
        master.answer_next_heartbeat(response);
        if (!hub_) start();
        if (!eventually(
                [&] { return master.received("responses").size() >= earlier + actions.size(); })) {
            throw Error("the hub did not answer");
        }
        const auto bodies = master.received("responses");
        std::vector<sync::HubResponse> results;
        for (std::size_t i = 0; i < actions.size(); ++i) {
            results.push_back(record::from_value<sync::HubResponse>(bodies[earlier + i]));
        }
        return results;
    }

    sync::HubResponse perform(const sync::HubAction& action) { return perform_all({action}).at(0); }

    // The data of an action that must succeed.
    Json succeed(const sync::HubAction& action) {
        const sync::HubResponse result = perform(action);
        if (!result.ok) throw Error("the action failed: {}", result.message);
        return result.data.value_or(Json());
    }

    // The message of an action that must fail.
    std::string failure(const sync::HubAction& action) {
        const sync::HubResponse result = perform(action);
        EXPECT_FALSE(result.ok) << result.message;
        return result.message;
    }

    const FakeSystemd systemd;
    const TempDir root;
    const TempDir config_dir;
    const StaticServer web{{{"/game.zip", game_archive()}, {"/ip", "203.0.113.7"}}};
    ScriptedMaster master;
    update::LiveSettings update_settings{UpdateSection{.url = "http://updates.invalid/api"}};
    std::atomic<bool> has_exited = false;
    sync::GameServerWizardParams game{.install_path = "",
                                      .hostname = "Alpha",
                                      .public_ip = "",
                                      .port = BoundUdpPort().number,
                                      .rcon_password = "secret",
                                      .game_mode = "CTF",
                                      .max_clients = 16,
                                      .register_systemd = true};

private:
    std::optional<hub::Orchestrator> hub_;
    std::jthread thread_;
};

}  // namespace qv::test
