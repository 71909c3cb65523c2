#pragma once

#include <stop_token>

namespace qv {

// Once one has been constructed, SIGINT and SIGTERM end wait() instead of the process. Throws Error
// if the handlers cannot be installed.
class Interrupt {
public:
    Interrupt();

    // Returns when one of the signals has arrived, even before this call, or a stop is requested.
    void wait(const std::stop_token& stop = {}) const;

    // Whether one of the signals has arrived, also when wait() has returned for it.
    static bool has_arrived();
};

}  // namespace qv
