#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "record/table.h"
#include "sync/protocol/penalty.h"

// A bot's registration and heartbeats.
namespace qv::sync {

// An empty address and port 0 leave the values that the master has stored.
struct RegisterRequest {
    std::string server_name;
    std::string address;
    std::uint16_t port = 0;
    std::string cert_fingerprint;

    QV_RECORD(RegisterRequest,
              QV_FIELD(server_name),
              QV_FIELD(address),
              QV_FIELD(port),
              QV_FIELD(cert_fingerprint));
};

struct RegisterResponse {
    std::int64_t server_id = 0;
    std::int64_t config_version = 0;  // 0 while the master has no configuration for the bot
    // True when the running master has saved a configuration that the bot has not fetched. After a
    // restore from a backup, its version can be one that the bot has applied already.
    std::optional<bool> config_pending = {};

    QV_RECORD(RegisterResponse,
              QV_FIELD(server_id),
              QV_FIELD(config_version),
              QV_FIELD(config_pending).defaulted().omit_absent());
};

struct HeartbeatRequest {
    std::int64_t server_id = 0;
    std::string status;
    std::optional<std::string> current_map = {};
    std::uint32_t player_count = 0;
    std::uint32_t max_clients = 0;
    std::optional<std::string> build_hash = {};
    std::optional<std::string> version = {};

    QV_RECORD(HeartbeatRequest,
              QV_FIELD(server_id),
              QV_FIELD(status),
              QV_FIELD(current_map),
              QV_FIELD(player_count),
              QV_FIELD(max_clients),
              QV_FIELD(build_hash).defaulted().omit_absent(),
              QV_FIELD(version).defaulted().omit_absent());
};

// The rights of one player on the bot's server.
struct EffectivePermission {
    std::string guid;
    std::uint64_t group_bits = 0;

    QV_RECORD(EffectivePermission,
              QV_FIELD(guid),
              QV_FIELD(group_bits));
};

struct HeartbeatResponse {
    bool ok = true;
    std::int64_t config_version = 0;
    std::vector<PenaltySync> pending_global_bans = {};
    std::vector<EffectivePermission> effective_permissions = {};
    std::optional<std::string> update_channel = {};
    std::optional<std::uint64_t> update_interval = {};  // seconds
    std::optional<bool> update_enabled = {};

    QV_RECORD(HeartbeatResponse,
              QV_FIELD(ok),
              QV_FIELD(config_version),
              QV_FIELD(pending_global_bans),
              QV_FIELD(effective_permissions).defaulted().omit_absent(),
              QV_FIELD(update_channel).defaulted().omit_absent(),
              QV_FIELD(update_interval).defaulted().omit_absent(),
              QV_FIELD(update_enabled).defaulted().omit_absent());
};

}  // namespace qv::sync
