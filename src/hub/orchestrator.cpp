#include "hub/orchestrator.h"

#include "base/build_id.h"
#include "base/critical_section.h"
#include "base/error.h"
#include "base/log.h"
#include "base/thread.h"
#include "base/time.h"
#include "host/metrics.h"
#include "hub/actions.h"
#include "hub/install_actions.h"
#include "net/certificates.h"
#include "record/json.h"
#include "record/log_text.h"

namespace qv::hub {
namespace {

using Clock = std::chrono::steady_clock;

constexpr auto request_timeout = std::chrono::seconds(30);
constexpr int result_attempts = 3;

}  // namespace

HubTiming HubTiming::from(const HubSection& settings) {
    return {saturating_seconds(settings.heartbeat_interval),
            saturating_seconds(settings.host_refresh_interval)};
}

Orchestrator::Orchestrator(const HubSection& settings, std::filesystem::path config_path,
                           update::LiveSettings& update_settings, host::Environment environment,
                           HubTiming timing)
    : name_(settings.hub_name),
      config_path_(std::move(config_path)),
      update_settings_(update_settings),
      environment_(std::move(environment)),
      timing_(timing),
      fingerprint_(net::cert_fingerprint(std::filesystem::path(settings.tls_cert))),
      master_(settings.master_url, {settings.tls_cert, settings.tls_key, settings.ca_cert},
              request_timeout),
      clients_(settings, environment_.unit_dir),
      games_(settings, environment_) {}

void Orchestrator::run(const std::stop_token& stop) {
    clients_.refresh_drop_ins();
    add_missing_install_states(clients_, games_);
    do {
        if (!register_with_master(stop)) continue;
        run_heartbeats(stop);
        if (exit_requested_ || stop.stop_requested()) return;
        log::warn("Hub disconnected from master, will re-register in 10s");
    } while (sleep_for(timing_.reconnect, stop));
}

const sync::HostInfoPayload& Orchestrator::host_info() {
    if (Clock::now() >= host_info_expiry_) {
        host_info_ = host::collect_host_info();
        host_info_expiry_ = deadline_after(timing_.host_refresh);
    }
    return host_info_;
}

bool Orchestrator::register_with_master(const std::stop_token& stop) {
    // The hub does not know under which address others reach it.
    const sync::HubRegisterRequest request{.hub_name = name_,
                                           .address = "",
                                           .cert_fingerprint = fingerprint_,
                                           .version = std::string(version()),
                                           .build_hash = std::string(build_hash()),
                                           .host_info = host_info()};
    try {
        const auto response = master_.post("hub/register", record::to_json(request), stop);
        if (!response.ok()) throw Error("master returned {}", response.status_text());
        hub_id_ = record::from_json<sync::HubRegisterResponse>(response.body).hub_id;
    } catch (const Error& error) {
        log::warn("Hub register failed, retrying in 10s", {{"error", error.what()}});
        return false;
    }
    log::info("Hub registered with master", {{"hub_id", hub_id_}});
    sent_host_info_.reset();
    return true;
}

void Orchestrator::run_heartbeats(const std::stop_token& stop) {
    Clock::time_point next;
    do {
        next = deadline_after(timing_.heartbeat);
        // The master hands out each action once, so a self-update must not restart the hub between
        // a heartbeat and the last result.
        const CriticalSection critical;
        const auto response = send_heartbeat(stop);
        if (!response) return;
        update_settings_.adopt(
            {response->update_channel, response->update_interval, response->update_enabled},
            RunMode::Hub, config_path_);
        for (const auto& item : response->pending_actions) {
            post_result(run_action(item, stop), stop);
        }
    } while (!exit_requested_ && sleep_for(next - Clock::now(), stop));
}

std::optional<sync::HubHeartbeatResponse> Orchestrator::send_heartbeat(
    const std::stop_token& stop) {
    sync::HubHeartbeatRequest request{.hub_id = hub_id_,
                                      .metrics = host::sample_metrics(),
                                      .clients = clients_.list_client_statuses(),
                                      .version = std::string(version()),
                                      .build_hash = std::string(build_hash())};
    if (sent_host_info_ != host_info()) request.host_info = host_info_;
    try {
        const auto reply = master_.post("hub/heartbeat", record::to_json(request), stop);
        auto response = record::from_json<sync::HubHeartbeatResponse>(reply.body);
        sent_host_info_ = host_info_;
        return response;
    } catch (const net::HttpError& error) {
        if (stop.stop_requested()) return std::nullopt;
        log::warn("Heartbeat request failed", {{"error", error.what()}});
    } catch (const record::ReadError& error) {
        log::warn("Bad heartbeat response from master", {{"error", error.what()}});
    }
    return std::nullopt;
}

sync::HubResponse Orchestrator::run_action(const sync::PendingHubActionItem& item,
                                           const std::stop_token& stop) {
    if (exit_requested_ || stop.stop_requested()) {
        return {item.action_id, false, "The hub is shutting down; the action was not started"};
    }
    log::debug("Dispatching hub action",
               {{"action_id", item.action_id}, {"item.action", record::log_text(item.action)}});
    try {
        ActionResult result = execute(item.action, {.master = master_,
                                                    .clients = clients_,
                                                    .games = games_,
                                                    .environment = environment_,
                                                    .update_job = update_job_,
                                                    .update_settings = update_settings_.get(),
                                                    .hub_id = hub_id_,
                                                    .action_id = item.action_id,
                                                    .stop = stop});
        exit_requested_ = result.ends_process;
        return {item.action_id, true, std::move(result.message), std::move(result.data)};
    } catch (const std::exception& error) {
        return {item.action_id, false, error.what()};
    }
}

void Orchestrator::post_result(const sync::HubResponse& result, const std::stop_token& stop) const {
    for (int attempt = 1;; ++attempt) {
        try {
            const auto response = master_.post("hub/responses", record::to_json(result));
            if (response.status < 500) return;
            throw net::HttpError("master answered {}", response.status_text());
        } catch (const net::HttpError& error) {
            log::error("Failed to POST hub action response",
                       {{"action_id", result.action_id}, {"error", error.what()}});
        }
        if (attempt < result_attempts) {
            sleep_for(timing_.result_retry, {});
        } else if (!sleep_for(timing_.reconnect, stop)) {
            return;
        }
    }
}

}  // namespace qv::hub
