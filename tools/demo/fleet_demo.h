#pragma once

namespace qv::demo {

// Runs a master, two client bots with simulated game servers and a hub until Ctrl+C. The executable
// is the one of the same build. Throws Error when the fleet cannot be started.
void run_fleet();

}  // namespace qv::demo
