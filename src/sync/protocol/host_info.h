#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "record/table.h"

// What a hub reports about its host and its bots.
namespace qv::sync {

struct HostInfoPayload {
    std::string hostname;
    std::string os;
    std::string kernel;
    std::string cpu_model;
    std::uint32_t cpu_cores = 0;
    std::uint64_t total_ram_bytes = 0;
    std::uint64_t disk_total_bytes = 0;
    std::optional<std::string> public_ip = {};
    std::optional<std::string> external_ip = {};
    std::optional<std::string> urt_installs_json = {};

    bool operator==(const HostInfoPayload&) const = default;

    QV_RECORD(HostInfoPayload,
              QV_FIELD(hostname),
              QV_FIELD(os),
              QV_FIELD(kernel),
              QV_FIELD(cpu_model),
              QV_FIELD(cpu_cores),
              QV_FIELD(total_ram_bytes),
              QV_FIELD(disk_total_bytes),
              QV_FIELD(public_ip).defaulted().omit_absent(),
              QV_FIELD(external_ip).defaulted().omit_absent(),
              QV_FIELD(urt_installs_json).defaulted().omit_absent());
};

struct HostMetricSample {
    float cpu_pct = 0;
    float mem_pct = 0;
    float disk_pct = 0;
    float load1 = 0;
    float load5 = 0;
    float load15 = 0;
    std::uint64_t uptime_s = 0;

    QV_RECORD(HostMetricSample,
              QV_FIELD(cpu_pct),
              QV_FIELD(mem_pct),
              QV_FIELD(disk_pct),
              QV_FIELD(load1),
              QV_FIELD(load5),
              QV_FIELD(load15),
              QV_FIELD(uptime_s));
};

struct HubClientStatus {
    std::string slug;
    std::optional<std::int64_t> server_id = {};
    std::string systemd_state;  // as `systemctl is-active` prints it
    std::optional<std::uint32_t> pid = {};
    std::optional<std::uint64_t> rss_bytes = {};
    std::optional<std::string> last_log_line = {};
    std::optional<std::string> cert_fingerprint = {};  // of the certificate in the bot's directory

    QV_RECORD(HubClientStatus,
              QV_FIELD(slug),
              QV_FIELD(server_id).omit_absent(),
              QV_FIELD(systemd_state),
              QV_FIELD(pid).defaulted().omit_absent(),
              QV_FIELD(rss_bytes).defaulted().omit_absent(),
              QV_FIELD(last_log_line).defaulted().omit_absent(),
              QV_FIELD(cert_fingerprint).defaulted().omit_absent());
};

}  // namespace qv::sync
