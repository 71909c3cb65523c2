#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "config/config.h"
#include "host/systemd.h"
#include "hub/steps.h"
#include "sync/protocol/host_info.h"
#include "sync/protocol/mint.h"

namespace qv::hub {

// The bots that a hub runs: each has a directory under the clients root and an instance of the
// template unit. Every function that takes a slug throws Error for an invalid one before it does
// anything. The class keeps no state.
class ClientManager {
public:
    ClientManager(const HubSection& settings, std::filesystem::path unit_dir);

    // Absolute.
    std::filesystem::path client_dir(std::string_view slug) const;
    std::string unit_name(std::string_view slug) const;

    // Every bot directory, and those whose bot has not been uninstalled.
    std::vector<std::string> list_directory_slugs() const;
    std::vector<std::string> list_installed_slugs() const;
    std::vector<sync::HubClientStatus> list_client_statuses() const;
    // From the bot's configuration file; nullopt when that does not load.
    std::optional<std::string> server_name(std::string_view slug) const;
    // Whether the bot's game log or server.cfg may lie there. True when its configuration file
    // exists but does not load.
    bool names_file_in(std::string_view slug, const std::filesystem::path& directory) const;
    // Of the bot's certificate file; nullopt when that does not load.
    std::optional<std::string> cert_fingerprint(std::string_view slug) const;

    // Writes the configuration, the certificates and the drop-in, and starts the unit, or restarts
    // it if it was running. Throws Error at the first failure; a bot that was installed before is
    // then restored.
    void install(const std::string& slug, std::string_view config_text,
                 const sync::MintClientCertResponse& identity) const;
    // Runs every step, whatever the outcome of the earlier ones. A directory that stays is
    // marked, so that the hub does not start its bot again.
    Steps uninstall(const std::string& slug, bool remove_data) const;

    // Rewrites the drop-ins that differ from what this build would write. Failures are logged.
    void refresh_drop_ins() const;
    // For a new executable. Failures are logged.
    void restart_all() const;

private:
    // Without copies of a bot's directory, such as backups: those use the certificate of the
    // original.
    std::vector<std::string> list_slugs_to_run() const;
    host::DropIn drop_in(std::string_view slug) const;
    // False when the file had the right text already.
    bool update_drop_in(std::string_view slug) const;

    std::filesystem::path root_;
    std::string unit_base_;
    std::filesystem::path unit_dir_;
};

}  // namespace qv::hub
