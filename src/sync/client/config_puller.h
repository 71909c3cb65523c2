#pragma once

#include <cstdint>
#include <filesystem>
#include <stop_token>

#include "base/latest.h"
#include "sync/client/master_link.h"
#include "sync/protocol/heartbeat.h"

namespace qv::sync {

// Keeps the bot's configuration file at the master's version. The last applied version is stored in
// "state/" beside the file, so that a change saved while the bot was stopped is fetched. Failures
// are logged, and the next heartbeat retries. For use by one thread, except for changes().
class ConfigPuller {
public:
    ConfigPuller(const MasterLink& link, std::filesystem::path config_path);

    void on_registered(const RegisterResponse& registration, const std::stop_token& stop);
    void on_heartbeat(std::int64_t master_version, const std::stop_token& stop);
    // Whether a heartbeat's version shows that the master was restored since the registration.
    bool has_gone_back(std::int64_t master_version) const;

    // Gets a new version each time a configuration has been applied.
    const Latest<bool>& changes() const { return changes_; }

private:
    struct AppliedVersion {
        std::int64_t server_id = 0;
        std::int64_t config_version = 0;

        QV_RECORD(AppliedVersion,
                  QV_FIELD(server_id),
                  QV_FIELD(config_version));
    };

    void pull(std::int64_t version, const std::stop_token& stop);
    bool file_is_configured() const;
    std::optional<AppliedVersion> load_version() const;
    bool save_version(std::int64_t version);

    const MasterLink& link_;
    const std::filesystem::path config_path_;
    const std::filesystem::path version_path_;
    std::optional<AppliedVersion> applied_;
    Latest<bool> changes_{false};
};

}  // namespace qv::sync
