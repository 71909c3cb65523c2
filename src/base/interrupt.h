#pragma once

#include <stop_token>

namespace qv {

// Waits until the process is asked to end, by Ctrl+C or SIGTERM, or until the stop. From then on
// these signals no longer end the process by themselves. Throws Error when they cannot be waited
// for.
void wait_for_interrupt(const std::stop_token& stop = {});

}  // namespace qv
