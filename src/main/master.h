#pragma once

#include <string>

namespace qv {

struct QuorvaneConfig;

// Runs the process that holds a fleet's central store and its web interface. Returns after Ctrl+C;
// throws what keeps it from starting.
void run_master(const QuorvaneConfig& config, const std::string& config_path);

}  // namespace qv
