#pragma once

#include <string>

#include "sync/protocol/files.h"

namespace qv::gamefiles {

// Checks whether the bot could read the file, and how recently it was written. White space
// around the path is ignored and "~/" is expanded. Every outcome is reported in the result.
sync::response::GameLogCheck check_game_log(const std::string& path);

}  // namespace qv::gamefiles
