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

    static constexpr auto table() {
        using record::field;
        return record::table(
            "GameServer", field("id", &GameServer::id), field("name", &GameServer::name),
            field("address", &GameServer::address), field("port", &GameServer::port),
            field("status", &GameServer::status), field("current_map", &GameServer::current_map),
            field("player_count", &GameServer::player_count),
            field("max_clients", &GameServer::max_clients),
            field("last_seen", &GameServer::last_seen),
            field("config_json", &GameServer::config_json),
            field("config_version", &GameServer::config_version),
            field("cert_fingerprint", &GameServer::cert_fingerprint),
            field("update_channel", &GameServer::update_channel),
            field("update_interval", &GameServer::update_interval),
            field("update_enabled", &GameServer::update_enabled),
            field("created_at", &GameServer::created_at),
            field("updated_at", &GameServer::updated_at), field("hub_id", &GameServer::hub_id),
            field("slug", &GameServer::slug));
    }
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

    static constexpr auto table() {
        using record::field;
        return record::table(
            "Hub", field("id", &Hub::id), field("name", &Hub::name),
            field("address", &Hub::address), field("status", &Hub::status),
            field("last_seen", &Hub::last_seen), field("cert_fingerprint", &Hub::cert_fingerprint),
            field("hub_version", &Hub::hub_version), field("build_hash", &Hub::build_hash),
            field("update_channel", &Hub::update_channel),
            field("update_interval", &Hub::update_interval),
            field("update_enabled", &Hub::update_enabled), field("created_at", &Hub::created_at),
            field("updated_at", &Hub::updated_at));
    }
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

    static constexpr auto table() {
        using record::field;
        return record::table("HubHostInfo", field("hub_id", &HubHostInfo::hub_id),
                             field("hostname", &HubHostInfo::hostname),
                             field("os", &HubHostInfo::os), field("kernel", &HubHostInfo::kernel),
                             field("cpu_model", &HubHostInfo::cpu_model),
                             field("cpu_cores", &HubHostInfo::cpu_cores),
                             field("total_ram_bytes", &HubHostInfo::total_ram_bytes),
                             field("disk_total_bytes", &HubHostInfo::disk_total_bytes),
                             field("public_ip", &HubHostInfo::public_ip),
                             field("external_ip", &HubHostInfo::external_ip),
                             field("urt_installs_json", &HubHostInfo::urt_installs_json),
                             field("updated_at", &HubHostInfo::updated_at));
    }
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

    static constexpr auto table() {
        using record::field;
        return record::table(
            "HubMetricSample", field("hub_id", &HubMetricSample::hub_id),
            field("ts", &HubMetricSample::ts), field("cpu_pct", &HubMetricSample::cpu_pct),
            field("mem_pct", &HubMetricSample::mem_pct),
            field("disk_pct", &HubMetricSample::disk_pct), field("load1", &HubMetricSample::load1),
            field("load5", &HubMetricSample::load5), field("load15", &HubMetricSample::load15),
            field("uptime_s", &HubMetricSample::uptime_s));
    }
};

// Something that a bot could not send to its master yet.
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

    static constexpr auto table() {
        using record::field;
        return record::table("SyncQueueEntry", field("id", &SyncQueueEntry::id),
                             field("entity_type", &SyncQueueEntry::entity_type),
                             field("entity_id", &SyncQueueEntry::entity_id),
                             field("action", &SyncQueueEntry::action),
                             field("payload", &SyncQueueEntry::payload),
                             field("server_id", &SyncQueueEntry::server_id),
                             field("retry_count", &SyncQueueEntry::retry_count),
                             field("created_at", &SyncQueueEntry::created_at),
                             field("synced_at", &SyncQueueEntry::synced_at));
    }
};

}  // namespace qv
