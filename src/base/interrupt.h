#pragma once

#include <stop_token>

namespace qv {

// From the first of these on, Ctrl+C and SIGTERM no longer end the process at once but end the
// wait. Throws Error when the signals cannot be had.
class Interrupt {
public:
    Interrupt();

    // Waits for one of the signals, which may have come already, or for the stop.
    void wait(const std::stop_token& stop = {}) const;
};

}  // namespace qv
