#pragma once

#include <string>

#include "config/config.h"

namespace qv {

// Runs a bot of a fleet; the configuration must have [client]. When the master changes the
// configuration, the process exits with status 0 and its supervisor starts it again. Throws Error
// when the bot cannot start.
void run_client(const QuorvaneConfig& config, const std::string& config_path);

}  // namespace qv
