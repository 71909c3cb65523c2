#pragma once

#include <filesystem>

#include "config/config.h"
#include "sync/protocol/server_config.h"

namespace qv::sync {

// Whether [server] names a game server that the bot can work with.
bool is_configured(const ServerSection& server);

// Writes the master's configuration into the bot's file and returns whether the file changed. A
// payload without an RCON password belongs to a bot that configured itself: it leaves [server]
// alone, and its plugins are merged by name. Throws Error, also when the result would not load; the
// file is then unchanged.
bool apply_pushed_config(const std::filesystem::path& config_path,
                         const ServerConfigPayload& payload);

}  // namespace qv::sync
