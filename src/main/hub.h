#pragma once

#include <string>

#include "config/config.h"

namespace qv {

// Runs a hub until Ctrl+C, SIGTERM, or the master's order to restart or uninstall. Throws Error
// when it cannot start.
void run_hub(QuorvaneConfig config, const std::string& config_path);

}  // namespace qv
