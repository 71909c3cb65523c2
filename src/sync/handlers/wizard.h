#pragma once

#include <filesystem>
#include <stop_token>
#include <string>

#include "host/environment.h"
#include "sync/handlers/install_job.h"
#include "sync/protocol/installation.h"

namespace qv::sync {

// The names and places that a bot derives from its own configuration.
struct WizardContext {
    // From the install state; without one, "alpha" for a bot in the directory "qv-alpha", else from
    // the server name.
    std::string slug;
    std::string server_name;
    std::filesystem::path state_file;
    std::filesystem::path home;

    // Throws Error when there is no home directory.
    static WizardContext from_config(const std::filesystem::path& config_path,
                                     const std::string& server_name);
};

// Installs and configures a game server and, with `register_systemd`, enables its unit without
// starting it. Stages are reported to `job`. Throws Error; the parameters are checked before the
// first write, and a game server that was installed before is restored.
response::InstallComplete run_wizard_install(GameServerWizardParams params,
                                             const WizardContext& wizard,
                                             const host::Environment& environment, InstallJob& job,
                                             const std::stop_token& stop);

}  // namespace qv::sync
