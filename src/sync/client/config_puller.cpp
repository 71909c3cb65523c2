#include "sync/client/config_puller.h"

#include <exception>

#include "base/critical_section.h"
#include "base/directory.h"
#include "base/file.h"
#include "base/log.h"
#include "record/json.h"
#include "sync/client/pushed_config.h"

namespace qv::sync {

ConfigPuller::ConfigPuller(const MasterLink& link, std::filesystem::path config_path)
    : link_(link),
      config_path_(std::move(config_path)),
      version_path_(config_path_.parent_path() / "state" / "config-version.json"),
      applied_(load_version()) {}

void ConfigPuller::on_registered(const RegisterResponse& registration,
                                 const std::stop_token& stop) {
    const auto [server_id, version, is_pending] = registration;
    if (!applied_ || applied_->server_id != server_id) {
        applied_ = AppliedVersion{server_id};
        save_version(version);
    } else if (is_pending.value_or(false) && applied_->config_version >= version) {
        save_version(0);  // makes the next heartbeat pull
    } else if (applied_->config_version > version) {
        save_version(version);  // a backup's configuration is older than the file, so no pull
    }
    if (version < 1 || file_is_configured()) return;

    log::info("Local [server] config is unconfigured but master has config — pulling",
              {{"server_id", server_id}, {"config_version", version}});
    try {
        pull(version, stop);
        log::info("Pulled initial config from master");
    } catch (const std::exception& error) {
        log::warn("Failed to pull initial config", {{"error", error.what()}});
        save_version(0);  // makes the next heartbeat retry
    }
}

void ConfigPuller::on_heartbeat(std::int64_t master_version, const std::stop_token& stop) {
    if (!applied_ || master_version <= applied_->config_version) return;
    log::info("Config version mismatch detected, pulling update",
              {{"local", applied_->config_version}, {"remote", master_version}});
    try {
        pull(master_version, stop);
        log::info("Config updated from master", {{"version", master_version}});
    } catch (const std::exception& error) {
        log::warn("Failed to pull config update from master", {{"error", error.what()}});
    }
}

bool ConfigPuller::has_gone_back(std::int64_t master_version) const {
    // 0 is also the answer for a deleted server, which must not return by registering.
    return applied_ && master_version > 0 && master_version < applied_->config_version;
}

void ConfigPuller::pull(std::int64_t version, const std::stop_token& stop) {
    const auto response = link_.get(fmt::format("config/{}", applied_->server_id), stop);
    if (!response.ok()) throw Error("Config pull failed with status {}", response.status_text());
    const auto pulled = record::from_json<ConfigSync>(response.body);
    if (pulled.config_json.empty()) {
        log::debug("Config JSON is empty, nothing to apply");
        save_version(version);
        return;
    }

    const CriticalSection file_and_version;
    const bool file_changed = apply_pushed_config(
        config_path_, record::from_json<ServerConfigPayload>(pulled.config_json));
    log::info("Config file updated on disk", {{"path", config_path_.string()}});
    // With a version that cannot be saved, every start would pull again and exit again.
    if (save_version(version) || file_changed) changes_.set(true);
}

bool ConfigPuller::file_is_configured() const {
    try {
        return is_configured(QuorvaneConfig::from_file(config_path_).server);
    } catch (const Error&) {
        return false;
    }
}

std::optional<ConfigPuller::AppliedVersion> ConfigPuller::load_version() const {
    try {
        return record::from_json<AppliedVersion>(read_file(version_path_));
    } catch (const Error&) {
        return std::nullopt;
    }
}

bool ConfigPuller::save_version(std::int64_t version) {
    applied_->config_version = version;
    try {
        create_directory_tree(version_path_.parent_path());
        replace_file(version_path_, record::to_indented_json(*applied_));
        return true;
    } catch (const std::exception& error) {
        log::warn("Failed to save the config version",
                  {{"path", version_path_.string()}, {"error", error.what()}});
        return false;
    }
}

}  // namespace qv::sync
