#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "record/table.h"
#include "sync/protocol/host_info.h"
#include "sync/protocol/hub_action.h"

// A hub's registration and heartbeats.
namespace qv::sync {

struct HubRegisterRequest {
    std::string hub_name;
    std::string address;
    std::string cert_fingerprint;
    std::string version;
    std::string build_hash;
    HostInfoPayload host_info;

    QV_RECORD(HubRegisterRequest,
              QV_FIELD(hub_name),
              QV_FIELD(address),
              QV_FIELD(cert_fingerprint),
              QV_FIELD(version),
              QV_FIELD(build_hash),
              QV_FIELD(host_info));
};

struct HubRegisterResponse {
    std::int64_t hub_id = 0;

    QV_RECORD(HubRegisterResponse,
              QV_FIELD(hub_id));
};

struct HubHeartbeatRequest {
    std::int64_t hub_id = 0;
    std::optional<HostInfoPayload> host_info = {};  // after registration, then only when it changed
    HostMetricSample metrics;
    std::vector<HubClientStatus> clients;
    std::string version;
    std::string build_hash;

    QV_RECORD(HubHeartbeatRequest,
              QV_FIELD(hub_id),
              QV_FIELD(host_info).omit_absent(),
              QV_FIELD(metrics),
              QV_FIELD(clients),
              QV_FIELD(version),
              QV_FIELD(build_hash));
};

struct HubHeartbeatResponse {
    bool ok = true;
    std::vector<PendingHubActionItem> pending_actions = {};  // oldest first
    std::optional<std::string> update_channel = {};
    std::optional<std::uint64_t> update_interval = {};  // seconds
    std::optional<bool> update_enabled = {};

    QV_RECORD(HubHeartbeatResponse,
              QV_FIELD(ok),
              QV_FIELD(pending_actions).defaulted(),
              QV_FIELD(update_channel).defaulted().omit_absent(),
              QV_FIELD(update_interval).defaulted().omit_absent(),
              QV_FIELD(update_enabled).defaulted().omit_absent());
};

}  // namespace qv::sync
