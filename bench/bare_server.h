#pragma once

#include <cstdint>
#include <string>

namespace qv::bench {

// Starts a baseline server that answers every request with the same text. It runs until the process
// exits. Returns its loopback port.
std::uint16_t start_bare_server(std::string answer, unsigned threads);

}  // namespace qv::bench
