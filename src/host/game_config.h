#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

#include "sync/protocol/installation.h"

// The configuration files of a newly installed game server.
namespace qv::host {

// The `g_gametype` for a mode's abbreviation, full name or number, in any case.
std::optional<int> game_mode_to_gametype(std::string_view game_mode);

// Throws Error "Config validation failed: ..." for settings that the game cannot use.
void validate_game_settings(const sync::GameServerWizardParams& params);

// The text of server.cfg. The server binds `public_ip` if this host has that address, and
// `server_name` appears in the join message. Throws as validate_game_settings() does.
std::string generate_server_cfg(const sync::GameServerWizardParams& params,
                                std::string_view server_name);

// Writes server.cfg with mode 0600, and creates a map cycle and an empty game log where they are
// missing. An existing server.cfg is renamed to old_server_cfg_path(), which is then returned.
// Throws Error "Writing server.cfg failed: {path}: ...".
std::optional<std::filesystem::path> write_game_config(const std::filesystem::path& install_dir,
                                                       std::string_view server_cfg);

}  // namespace qv::host
