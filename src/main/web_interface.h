#pragma once

#include <memory>

#include "web/server.h"

namespace qv {

// Null if the web interface is disabled or cannot start, for example because its port is in use.
// The process runs on without it.
std::unique_ptr<web::Server> start_web_interface(const web::Dependencies& dependencies);

}  // namespace qv
