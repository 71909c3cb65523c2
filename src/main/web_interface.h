#pragma once

#include <thread>

#include "web/server.h"

namespace qv {

// Serves the web interface on its own thread, if it is enabled. A failure, such as a port in use,
// is logged and does not stop the process.
std::jthread start_web_interface(const web::Services& services);

}  // namespace qv
