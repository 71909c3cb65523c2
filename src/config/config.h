#pragma once

#include <array>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "record/table.h"
#include "record/value.h"

// The TOML file that drives every process: one record for each of its tables, with the keys as
// field names. What has a default may be missing from the file; an unknown key is no error.
namespace qv {

// [quorvane]: the bot itself. Only `database` drives behaviour; the log takes its filter from the
// environment.
struct QuorvaneSection {
    std::string bot_name;
    std::string bot_prefix = "^2QVX:^3";
    std::string database;  // connection string of the store; may hold a password
    std::string logfile;
    std::string log_level = "info";

    static constexpr auto table() {
        using S = QuorvaneSection;
        return record::table("QuorvaneSection", record::field("bot_name", &S::bot_name),
                             record::field("bot_prefix", &S::bot_prefix).defaulted(),
                             record::field("database", &S::database).secret(),
                             record::field("logfile", &S::logfile),
                             record::field("log_level", &S::log_level).defaulted());
    }
};

// [server]: the game server that the bot looks after.
struct ServerSection {
    std::string public_ip;
    std::uint16_t port = 0;
    std::optional<std::string> rcon_ip;      // else public_ip
    std::optional<std::uint16_t> rcon_port;  // else port
    std::string rcon_password;
    std::optional<std::string> game_log;  // without it the bot lives on RCON polling alone
    std::optional<std::string> server_cfg_path;
    double delay = 0.33;  // seconds between two reads of the game log

    static constexpr auto table() {
        using S = ServerSection;
        return record::table("ServerSection", record::field("public_ip", &S::public_ip),
                             record::field("port", &S::port),
                             record::field("rcon_ip", &S::rcon_ip).defaulted(),
                             record::field("rcon_port", &S::rcon_port).defaulted(),
                             record::field("rcon_password", &S::rcon_password).secret(),
                             record::field("game_log", &S::game_log).defaulted(),
                             record::field("server_cfg_path", &S::server_cfg_path).defaulted(),
                             record::field("delay", &S::delay).defaulted());
    }
};

// [web]: the web interface and its API.
struct WebSection {
    bool enabled = false;
    std::string bind_address = "0.0.0.0";
    std::uint16_t port = 2727;
    std::optional<std::string> jwt_secret;      // absent: a random key at each start
    std::optional<std::string> admin_password;  // of the first account, when there is none yet

    static constexpr auto table() {
        using S = WebSection;
        return record::table(
            "WebSection", record::field("enabled", &S::enabled).defaulted(),
            record::field("bind_address", &S::bind_address).defaulted(),
            record::field("port", &S::port).defaulted(),
            record::field("jwt_secret", &S::jwt_secret).defaulted().secret(),
            record::field("admin_password", &S::admin_password).defaulted().secret());
    }
};

// [update]: the executable updates itself.
struct UpdateSection {
    bool enabled = true;
    std::string url = "https://updates.quorvane.invalid/api/updates";
    std::string channel = "beta";         // one of update_channels
    std::uint64_t check_interval = 3600;  // seconds
    bool auto_restart = true;

    static constexpr auto table() {
        using S = UpdateSection;
        return record::table("UpdateSection", record::field("enabled", &S::enabled).defaulted(),
                             record::field("url", &S::url).defaulted(),
                             record::field("channel", &S::channel).defaulted(),
                             record::field("check_interval", &S::check_interval).defaulted(),
                             record::field("auto_restart", &S::auto_restart).defaulted());
    }
};

inline constexpr auto update_channels =
    std::to_array<std::string_view>({"production", "beta", "alpha", "dev"});

// [master]: the head of a fleet.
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

    static constexpr auto table() {
        using S = MasterSection;
        return record::table(
            "MasterSection", record::field("bind_address", &S::bind_address).defaulted(),
            record::field("port", &S::port).defaulted(), record::field("tls_cert", &S::tls_cert),
            record::field("tls_key", &S::tls_key), record::field("ca_cert", &S::ca_cert),
            record::field("ca_key", &S::ca_key).defaulted(),
            record::field("quick_connect_enabled", &S::quick_connect_enabled).defaulted(),
            record::field("quick_connect_token", &S::quick_connect_token).defaulted().secret(),
            record::field("quick_connect_expiry", &S::quick_connect_expiry).defaulted());
    }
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

    static constexpr auto table() {
        using S = ClientSection;
        return record::table(
            "ClientSection", record::field("master_url", &S::master_url),
            record::field("server_name", &S::server_name), record::field("tls_cert", &S::tls_cert),
            record::field("tls_key", &S::tls_key), record::field("ca_cert", &S::ca_cert),
            record::field("sync_interval", &S::sync_interval).defaulted(),
            record::field("heartbeat_interval", &S::heartbeat_interval).defaulted());
    }
};

// [hub]: looks after the bots and game servers of one machine.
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

    static constexpr auto table() {
        using S = HubSection;
        return record::table(
            "HubSection", record::field("master_url", &S::master_url),
            record::field("hub_name", &S::hub_name), record::field("tls_cert", &S::tls_cert),
            record::field("tls_key", &S::tls_key), record::field("ca_cert", &S::ca_cert),
            record::field("clients_root", &S::clients_root).defaulted(),
            record::field("urt_install_root", &S::urt_install_root).defaulted(),
            record::field("qv_binary_path", &S::qv_binary_path).defaulted(),
            record::field("systemd_unit_template", &S::systemd_unit_template).defaulted(),
            record::field("heartbeat_interval", &S::heartbeat_interval).defaulted(),
            record::field("host_refresh_interval", &S::host_refresh_interval).defaulted());
    }
};

// [map_repo]: where maps can be had, and what is installed.
struct MapRepoSection {
    bool enabled = true;
    std::vector<std::string> sources = {"https://maps.quorvane.invalid/q3ut4/",
                                        "https://urbanterror-maps.invalid/q3ut4/"};
    std::uint32_t refresh_interval_hours = 24;  // 0: once
    std::uint32_t scan_interval_hours = 24;     // 0: never
    std::optional<std::string> download_dir;

    static constexpr auto table() {
        using S = MapRepoSection;
        return record::table(
            "MapRepoSection", record::field("enabled", &S::enabled).defaulted(),
            record::field("sources", &S::sources).defaulted(),
            record::field("refresh_interval_hours", &S::refresh_interval_hours).defaulted(),
            record::field("scan_interval_hours", &S::scan_interval_hours).defaulted(),
            record::field("download_dir", &S::download_dir).defaulted());
    }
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

    static constexpr auto table() {
        using S = AiBugSection;
        return record::table(
            "AiBugSection", record::field("enabled", &S::enabled).defaulted(),
            record::field("repo_dir", &S::repo_dir).defaulted(),
            record::field("work_dir", &S::work_dir).defaulted(),
            record::field("copilot_bin", &S::copilot_bin).defaulted(),
            record::field("default_model", &S::default_model).defaulted(),
            record::field("fallback_models", &S::fallback_models).defaulted(),
            record::field("rate_limit_per_hour", &S::rate_limit_per_hour).defaulted(),
            record::field("deploy_channel", &S::deploy_channel).defaulted(),
            record::field("job_timeout_secs", &S::job_timeout_secs).defaulted());
    }
};

// One [[plugins]] entry. The first entry with a plugin's name is the one that counts.
struct PluginConfig {
    std::string name;
    std::optional<std::string> config_file = {};
    bool enabled = true;
    std::optional<Json> settings = {};  // an object, for the plugin to read; may hold passwords

    static constexpr auto table() {
        using S = PluginConfig;
        return record::table("PluginConfig", record::field("name", &S::name),
                             record::field("config_file", &S::config_file).defaulted(),
                             record::field("enabled", &S::enabled).defaulted(),
                             record::field("settings", &S::settings).defaulted().object().secret());
    }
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

    // Reads the file, or its text. Throws Error with the reason alone, without the path and without
    // quoting the file, which holds passwords. Periods that would make a loop spin are moved into
    // their bounds, with a warning in the log; empty secrets count as absent.
    static QuorvaneConfig from_file(const std::filesystem::path& path);
    static QuorvaneConfig from_text(std::string_view text);

    // Throws Error when the file lacks what that run mode needs.
    void validate_for_mode(RunMode mode) const;

    // Older fleets wrote `enabled = false` into [update]; this turns it into true. Returns whether
    // it changed the file. Throws Error.
    static bool migrate_update_enabled_default(const std::filesystem::path& path);

    static constexpr auto table() {
        using S = QuorvaneConfig;
        return record::table("QuorvaneConfig", record::field("quorvane", &S::quorvane),
                             record::field("server", &S::server),
                             record::field("web", &S::web).defaulted(),
                             record::field("update", &S::update).defaulted(),
                             record::field("master", &S::master).defaulted(),
                             record::field("client", &S::client).defaulted(),
                             record::field("hub", &S::hub).defaulted(),
                             record::field("map_repo", &S::map_repo).defaulted(),
                             record::field("aibug", &S::aibug).defaulted(),
                             record::field("plugins", &S::plugins).defaulted());
    }
};

// The one way to change the configuration file. `change` gets the file's tables as one object and
// alters what it wants; a key set to null is removed:
//
//     rewrite_config(path, [&](Json& file) { file["update"]["channel"] = "dev"; });
//
// What it leaves alone keeps its TOML type; comments and layout are lost. Writers wait for each
// other, those of other processes included, so no change is lost. The new text must load, else the
// file stays as it is and Error is thrown, as after any other failure. Returns whether the file
// changed; without a change it is not written.
bool rewrite_config(const std::filesystem::path& path, const std::function<void(Json&)>& change);

}  // namespace qv
