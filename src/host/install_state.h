#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>

#include "sync/protocol/installation.h"

// The file in which a bot, or its hub, records the game server that was installed for the bot.
namespace qv::host {

// "state/urt-install.json" in the directory of the bot's configuration file.
std::filesystem::path install_state_path(const std::filesystem::path& client_dir);

// The record of a complete installation.
sync::UrtInstallState configured_install_state(std::string slug,
                                               const std::filesystem::path& install_dir,
                                               std::uint16_t port,
                                               std::optional<std::string> service_name);

// Nothing when the file is missing, unreadable or malformed.
std::optional<sync::UrtInstallState> read_install_state(const std::filesystem::path& path);
// Replaces the file atomically, with mode 0600, and creates its directory. Throws Error.
void write_install_state(const std::filesystem::path& path, const sync::UrtInstallState& state);

}  // namespace qv::host
