#pragma once

#include <thread>

#include "web/server.h"

namespace qv {

// Serves the web interface, if the configuration wants one, from a thread of its own until that
// thread is stopped. When it fails, for example because its port is taken, the log says so and
// everything else runs on.
std::jthread start_web_interface(const web::Services& services);

}  // namespace qv
