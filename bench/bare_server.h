#pragma once

#include <cstdint>
#include <string>

namespace qv::bench {

// Answers every HTTP request with the same text and does nothing else: what the machine and the
// HTTP library allow. Runs until the process ends. Returns its port on the loopback address.
std::uint16_t start_bare_server(std::string answer, unsigned threads);

}  // namespace qv::bench
