#pragma once

#include <array>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "model/fleet.h"
#include "record/table.h"
#include "record/value.h"

// The TOML configuration file: one record per table, with the keys as field names. Keys with
// defaults are optional, and unknown keys are ignored.
namespace qv {

// [quorvane]: the bot itself. Only `database` has an effect; the log filter comes from QV_LOG.
struct QuorvaneSection {
    std::string bot_name;
    std::string bot_prefix = "^2QVX:^3";
    std::string database;  // connection string of the store; may hold a password
    std::string logfile;
    std::string log_level = "info";

    QV_RECORD(QuorvaneSection,
              QV_FIELD(bot_name),
              QV_FIELD(bot_prefix).defaulted(),
              QV_FIELD(database).secret(),
              QV_FIELD(logfile),
              QV_FIELD(log_level).defaulted());
};

// [server]: the game server that the bot administers.
struct ServerSection {
    std::string public_ip;
    std::uint16_t port = 0;
    std::optional<std::string> rcon_ip;
    std::optional<std::uint16_t> rcon_port;
    std::string rcon_password;
    std::optional<std::string> game_log;  // without it the bot relies on RCON polling
    std::optional<std::string> server_cfg_path;
    double delay = 0.33;  // seconds between two reads of the game log

    std::string effective_rcon_ip() const { return rcon_ip.value_or(public_ip); }
    std::uint16_t effective_rcon_port() const { return rcon_port.value_or(port); }

    QV_RECORD(ServerSection,
              QV_FIELD(public_ip),
              QV_FIELD(port),
              QV_FIELD(rcon_ip).defaulted(),
              QV_FIELD(rcon_port).defaulted(),
              QV_FIELD(rcon_password).secret(),
              QV_FIELD(game_log).defaulted(),
              QV_FIELD(server_cfg_path).defaulted(),
              QV_FIELD(delay).defaulted());
};

// [web]: the web interface and its API.
struct WebSection {
    bool enabled = false;
    std::string bind_address = "0.0.0.0";
    std::uint16_t port = 2727;
    std::optional<std::string> jwt_secret;      // absent: a random key at each start
    std::optional<std::string> admin_password;  // of the first account, when there is none yet

    QV_RECORD(WebSection,
              QV_FIELD(enabled).defaulted(),
              QV_FIELD(bind_address).defaulted(),
              QV_FIELD(port).defaulted(),
              QV_FIELD(jwt_secret).defaulted().secret(),
              QV_FIELD(admin_password).defaulted().secret());
};

// [update]: self-update.
struct UpdateSection {
    bool enabled = true;
    std::string url = "https://updates.quorvane.invalid/api/updates";
    std::string channel = "beta";         // one of update_channels
    std::uint64_t check_interval = 3600;  // seconds
    bool auto_restart = true;

    QV_RECORD(UpdateSection,
              QV_FIELD(enabled).defaulted(),
              QV_FIELD(url).defaulted(),
              QV_FIELD(channel).defaulted(),
              QV_FIELD(check_interval).defaulted(),
              QV_FIELD(auto_restart).defaulted());
};

inline constexpr auto update_channels =
    std::to_array<std::string_view>({"production", "beta", "alpha", "dev"});

// [master]: the master of a fleet.
struct MasterSection {
    std::string bind_address = "0.0.0.0";
    std::uint16_t port = 9443;
    std::string tls_cert;
    std::string tls_key;
    std::string ca_cert;
    std::string ca_key;  // empty: this master cannot pair new bots and hubs
    bool quick_connect_enabled = false;
    std::optional<std::string> quick_connect_token;
    std::optional<std::string> quick_connect_expiry;  // RFC 3339

    QV_RECORD(MasterSection,
              QV_FIELD(bind_address).defaulted(),
              QV_FIELD(port).defaulted(),
              QV_FIELD(tls_cert),
              QV_FIELD(tls_key),
              QV_FIELD(ca_cert),
              QV_FIELD(ca_key).defaulted(),
              QV_FIELD(quick_connect_enabled).defaulted(),
              QV_FIELD(quick_connect_token).defaulted().secret(),
              QV_FIELD(quick_connect_expiry).defaulted());
};

// [client]: a bot of a fleet.
struct ClientSection {
    std::string master_url;
    std::string server_name;
    std::string tls_cert;
    std::string tls_key;
    std::string ca_cert;
    std::uint64_t sync_interval = 30;       // seconds
    std::uint64_t heartbeat_interval = 15;  // seconds

    QV_RECORD(ClientSection,
              QV_FIELD(master_url),
              QV_FIELD(server_name),
              QV_FIELD(tls_cert),
              QV_FIELD(tls_key),
              QV_FIELD(ca_cert),
              QV_FIELD(sync_interval).defaulted(),
              QV_FIELD(heartbeat_interval).defaulted());
};

// [hub]: manages the bots and game servers of one machine.
struct HubSection {
    std::string master_url;
    std::string hub_name;
    std::string tls_cert;
    std::string tls_key;
    std::string ca_cert;
    std::string clients_root = "clients";
    std::string urt_install_root = "urbanterror";
    std::optional<std::string> qv_binary_path;
    std::string systemd_unit_template = "qv-client@.service";
    std::uint64_t heartbeat_interval = 30;      // seconds
    std::uint64_t host_refresh_interval = 300;  // seconds

    QV_RECORD(HubSection,
              QV_FIELD(master_url),
              QV_FIELD(hub_name),
              QV_FIELD(tls_cert),
              QV_FIELD(tls_key),
              QV_FIELD(ca_cert),
              QV_FIELD(clients_root).defaulted(),
              QV_FIELD(urt_install_root).defaulted(),
              QV_FIELD(qv_binary_path).defaulted(),
              QV_FIELD(systemd_unit_template).defaulted(),
              QV_FIELD(heartbeat_interval).defaulted(),
              QV_FIELD(host_refresh_interval).defaulted());
};

// [map_repo]: map repositories and the scan of installed maps.
struct MapRepoSection {
    bool enabled = true;
    std::vector<std::string> sources = {"https://maps.quorvane.invalid/q3ut4/",
                                        "https://urbanterror-maps.invalid/q3ut4/"};
    std::uint32_t refresh_interval_hours = 24;  // 0: once
    std::uint32_t scan_interval_hours = 24;     // 0: never
    std::optional<std::string> download_dir;

    QV_RECORD(MapRepoSection,
              QV_FIELD(enabled).defaulted(),
              QV_FIELD(sources).defaulted(),
              QV_FIELD(refresh_interval_hours).defaulted(),
              QV_FIELD(scan_interval_hours).defaulted(),
              QV_FIELD(download_dir).defaulted());
};

// [aibug]: public bug reports, and the assistant that works on them on a build host.
struct AiBugSection {
    bool enabled = false;
    std::string repo_dir = "/opt/qv-build";
    std::string work_dir = "/opt/qv-ai";
    std::string copilot_bin = "copilot";
    std::string default_model = "claude-sonnet-4.5";
    std::vector<std::string> fallback_models = {"claude-sonnet-4.5", "claude-opus-4.1",
                                                "claude-haiku-4.5"};
    std::uint32_t rate_limit_per_hour = 5;
    std::string deploy_channel = "dev";
    std::uint64_t job_timeout_secs = 1800;

    QV_RECORD(AiBugSection,
              QV_FIELD(enabled).defaulted(),
              QV_FIELD(repo_dir).defaulted(),
              QV_FIELD(work_dir).defaulted(),
              QV_FIELD(copilot_bin).defaulted(),
              QV_FIELD(default_model).defaulted(),
              QV_FIELD(fallback_models).defaulted(),
              QV_FIELD(rate_limit_per_hour).defaulted(),
              QV_FIELD(deploy_channel).defaulted(),
              QV_FIELD(job_timeout_secs).defaulted());
};

// One [[plugins]] entry. The first entry with a plugin's name is the one that counts.
struct PluginConfig {
    std::string name;
    std::optional<std::string> config_file = {};
    bool enabled = true;
    std::optional<Json> settings = {};  // an object, for the plugin to read; may hold passwords

    QV_RECORD(PluginConfig,
              QV_FIELD(name),
              QV_FIELD(config_file).defaulted(),
              QV_FIELD(enabled).defaulted(),
              QV_FIELD(settings).defaulted().object().secret());
};

enum class RunMode { Standalone, Master, Client, Hub };

constexpr auto words(RunMode) {
    return std::to_array<std::string_view>({"standalone", "master", "client", "hub"});
}

// Reads a run mode in any case. Throws Error "unknown run mode '…': expected …".
RunMode parse_run_mode(std::string_view text);

struct QuorvaneConfig {
    QuorvaneSection quorvane;
    ServerSection server;
    WebSection web;
    UpdateSection update;
    std::optional<MasterSection> master;
    std::optional<ClientSection> client;
    std::optional<HubSection> hub;
    MapRepoSection map_repo;
    AiBugSection aibug;
    std::vector<PluginConfig> plugins;

    // Loads the file or its text. Throws Error with only the reason: it never quotes the file,
    // which contains passwords. Periods out of bounds are clamped with a warning; empty secrets
    // count as absent.
    static QuorvaneConfig from_file(const std::filesystem::path& path);
    static QuorvaneConfig from_text(std::string_view text);

    // Throws Error when the file lacks what that run mode needs.
    void validate_for_mode(RunMode mode) const;

    // Older fleets wrote `enabled = false` into [update]; this turns it into true. Returns whether
    // it changed the file. Throws Error.
    static bool migrate_update_enabled_default(const std::filesystem::path& path);

    QV_RECORD(QuorvaneConfig,
              QV_FIELD(quorvane),
              QV_FIELD(server),
              QV_FIELD(web).defaulted(),
              QV_FIELD(update).defaulted(),
              QV_FIELD(master).defaulted(),
              QV_FIELD(client).defaulted(),
              QV_FIELD(hub).defaulted(),
              QV_FIELD(map_repo).defaulted(),
              QV_FIELD(aibug).defaulted(),
              QV_FIELD(plugins).defaulted());
};

// The only way to change the configuration file. `change` edits the whole document as one object; a
// key set to null is removed:
//
//     rewrite_config(path, [&](Json& file) { file["update"]["channel"] = "dev"; });
//
// Untouched values keep their TOML type; comments and layout are lost. Writers are serialized,
// across processes too. If the result would not load, or on any other failure, the file is
// unchanged and Error is thrown. Returns whether the file changed; it is written only then.
bool rewrite_config(const std::filesystem::path& path, const std::function<void(Json&)>& change);

}  // namespace qv
