#pragma once

#include <string>

namespace qv {

struct QuorvaneConfig;

// Runs a bot for one game server, with its own store and web interface. With a game log it never
// returns; without one it returns after Ctrl+C, once all queued events are handled. Throws if it
// cannot start.
void run_standalone(const QuorvaneConfig& config, const std::string& config_path);

}  // namespace qv
