#pragma once

#include <chrono>
#include <cstdint>
#include <filesystem>
#include <optional>
#include <stop_token>
#include <string>

#include "base/background_tasks.h"
#include "config/config.h"
#include "host/environment.h"
#include "hub/client_manager.h"
#include "hub/game_server_manager.h"
#include "sync/client/master_http.h"
#include "sync/protocol/hub_heartbeat.h"
#include "update/live_settings.h"

namespace qv::hub {

struct HubTiming {
    std::chrono::nanoseconds heartbeat;
    std::chrono::nanoseconds host_refresh;
    std::chrono::nanoseconds reconnect = std::chrono::seconds(10);
    std::chrono::nanoseconds result_retry = std::chrono::seconds(2);

    static HubTiming from(const HubSection& settings);
};

// The agent of a master on one game host. It registers, sends heartbeats, and carries out the
// actions in their responses one after another; no heartbeat is sent while an action runs.
class Orchestrator {
public:
    // Throws Error when the certificate cannot be read. `update_settings` must outlive the hub,
    // which writes the master's changes to them and to the configuration file.
    Orchestrator(const HubSection& settings, std::filesystem::path config_path,
                 update::LiveSettings& update_settings, host::Environment environment,
                 HubTiming timing);

    // May be used by other threads.
    const ClientManager& clients() const { return clients_; }

    // Returns after a stop request, or after an action that ends the process. Every action that was
    // received has been answered by then, unless the master is away.
    void run(const std::stop_token& stop);

private:
    bool register_with_master(const std::stop_token& stop);
    // Returns when the master is lost or the hub is to end.
    void run_heartbeats(const std::stop_token& stop);
    std::optional<sync::HubHeartbeatResponse> send_heartbeat(const std::stop_token& stop);
    const sync::HostInfoPayload& host_info();
    sync::HubResponse run_action(const sync::PendingHubActionItem& item,
                                 const std::stop_token& stop);
    // Returns once the master has the result. After a stop request it gives up when the master does
    // not accept one of the first attempts.
    void post_result(const sync::HubResponse& result, const std::stop_token& stop) const;

    const std::string name_;
    const std::filesystem::path config_path_;
    update::LiveSettings& update_settings_;
    const host::Environment environment_;
    const HubTiming timing_;
    const std::string fingerprint_;
    const sync::MasterHttp master_;
    const ClientManager clients_;
    const GameServerManager games_;

    std::int64_t hub_id_ = 0;
    bool exit_requested_ = false;
    sync::HostInfoPayload host_info_;
    std::chrono::steady_clock::time_point host_info_expiry_;
    std::optional<sync::HostInfoPayload> sent_host_info_;  // since the last registration
    BackgroundTasks update_job_;
};

}  // namespace qv::hub
