#pragma once

#include <string>

namespace qv {

struct QuorvaneConfig;

// Runs one bot in front of one game server, with its own store and web interface. With a game log
// it follows that log until the process is ended and never returns; without one it returns after
// Ctrl+C, when everything that was accepted has been handled. Throws what keeps it from starting.
void run_standalone(const QuorvaneConfig& config, const std::string& config_path);

}  // namespace qv
