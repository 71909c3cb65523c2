#pragma once

#include <cstdint>

namespace qv::test {

// A loopback TCP port that is free now, and that no test program running at the same time gets. It
// lies below the range from which the kernel picks ports, so that no connection takes it before its
// server starts or restarts. Throws Error.
std::uint16_t free_port();

}  // namespace qv::test
