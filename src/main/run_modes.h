#pragma once

#include <string>

#include "config/config.h"

// The four run modes. Each throws what keeps it from starting.
namespace qv {

// A bot for one game server, with its own store and web interface. Returns after "!die" or, without
// a game log, Ctrl+C, once all queued events are handled.
void run_standalone(const QuorvaneConfig& config, const std::string& config_path);

// The process that holds a fleet's central store and its web interface. Returns after Ctrl+C.
void run_master(const QuorvaneConfig& config, const std::string& config_path);

// A bot of a fleet; the configuration must have [client]. When the master changes the
// configuration, the process exits with status 0 and its supervisor starts it again.
void run_client(const QuorvaneConfig& config, const std::string& config_path);

// A hub, until Ctrl+C, SIGTERM, or the master's order to restart or uninstall.
void run_hub(QuorvaneConfig config, const std::string& config_path);

}  // namespace qv
