#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "base/time.h"
#include "record/table.h"

namespace qv {

// A game server whose bot is registered with the master.
struct GameServer {
    std::int64_t id = 0;
    std::string name;
    std::string address;
    std::uint16_t port = 0;
    std::string status = "offline";  // or "online", "degraded"
    std::optional<std::string> current_map;
    std::uint32_t player_count = 0;
    std::uint32_t max_clients = 0;
    std::optional<Time> last_seen;
    std::optional<std::string> config_json;
    std::int64_t config_version = 0;
    std::optional<std::string> cert_fingerprint;
    std::string update_channel = "beta";
    std::uint64_t update_interval = 3600;  // seconds
    bool update_enabled = true;
    Time created_at = now();
    Time updated_at = now();
    std::optional<std::int64_t> hub_id;
    std::optional<std::string> slug;

    QV_RECORD(GameServer,
              QV_FIELD(id),
              QV_FIELD(name),
              QV_FIELD(address),
              QV_FIELD(port),
              QV_FIELD(status),
              QV_FIELD(current_map),
              QV_FIELD(player_count),
              QV_FIELD(max_clients),
              QV_FIELD(last_seen),
              QV_FIELD(config_json),
              QV_FIELD(config_version),
              QV_FIELD(cert_fingerprint),
              QV_FIELD(update_channel),
              QV_FIELD(update_interval),
              QV_FIELD(update_enabled),
              QV_FIELD(created_at),
              QV_FIELD(updated_at),
              QV_FIELD(hub_id),
              QV_FIELD(slug));
};

// A host whose hub is registered with the master.
struct Hub {
    std::int64_t id = 0;
    std::string name;
    std::string address;
    std::string status = "offline";
    std::optional<Time> last_seen;
    std::optional<std::string> cert_fingerprint;
    std::optional<std::string> hub_version;
    std::optional<std::string> build_hash;
    std::string update_channel = "beta";
    std::uint64_t update_interval = 3600;  // seconds
    bool update_enabled = true;
    Time created_at = now();
    Time updated_at = now();

    QV_RECORD(Hub,
              QV_FIELD(id),
              QV_FIELD(name),
              QV_FIELD(address),
              QV_FIELD(status),
              QV_FIELD(last_seen),
              QV_FIELD(cert_fingerprint),
              QV_FIELD(hub_version),
              QV_FIELD(build_hash),
              QV_FIELD(update_channel),
              QV_FIELD(update_interval),
              QV_FIELD(update_enabled),
              QV_FIELD(created_at),
              QV_FIELD(updated_at));
};

// What a hub reports about its machine.
struct HubHostInfo {
    std::int64_t hub_id = 0;
    std::string hostname;
    std::string os;
    std::string kernel;
    std::string cpu_model;
    std::uint32_t cpu_cores = 0;
    std::uint64_t total_ram_bytes = 0;
    std::uint64_t disk_total_bytes = 0;
    std::optional<std::string> public_ip;
    std::optional<std::string> external_ip;
    std::string urt_installs_json;
    Time updated_at = now();

    QV_RECORD(HubHostInfo,
              QV_FIELD(hub_id),
              QV_FIELD(hostname),
              QV_FIELD(os),
              QV_FIELD(kernel),
              QV_FIELD(cpu_model),
              QV_FIELD(cpu_cores),
              QV_FIELD(total_ram_bytes),
              QV_FIELD(disk_total_bytes),
              QV_FIELD(public_ip),
              QV_FIELD(external_ip),
              QV_FIELD(urt_installs_json),
              QV_FIELD(updated_at));
};

// The load of a hub's machine at one moment.
struct HubMetricSample {
    std::int64_t hub_id = 0;
    Time ts = now();
    float cpu_pct = 0;
    float mem_pct = 0;
    float disk_pct = 0;
    float load1 = 0;
    float load5 = 0;
    float load15 = 0;
    std::uint64_t uptime_s = 0;

    QV_RECORD(HubMetricSample,
              QV_FIELD(hub_id),
              QV_FIELD(ts),
              QV_FIELD(cpu_pct),
              QV_FIELD(mem_pct),
              QV_FIELD(disk_pct),
              QV_FIELD(load1),
              QV_FIELD(load5),
              QV_FIELD(load15),
              QV_FIELD(uptime_s));
};

// An item that a bot has not yet sent to its master.
struct SyncQueueEntry {
    std::int64_t id = 0;
    std::string entity_type;
    std::optional<std::int64_t> entity_id;
    std::string action;
    std::string payload;
    std::optional<std::int64_t> server_id;
    std::int32_t retry_count = 0;
    Time created_at = now();
    std::optional<Time> synced_at;

    QV_RECORD(SyncQueueEntry,
              QV_FIELD(id),
              QV_FIELD(entity_type),
              QV_FIELD(entity_id),
              QV_FIELD(action),
              QV_FIELD(payload),
              QV_FIELD(server_id),
              QV_FIELD(retry_count),
              QV_FIELD(created_at),
              QV_FIELD(synced_at));
};

}  // namespace qv
