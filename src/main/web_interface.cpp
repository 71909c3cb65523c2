#include "main/web_interface.h"

#include <exception>

#include "base/log.h"

namespace qv {

std::unique_ptr<web::Server> start_web_interface(const web::Dependencies& dependencies) try {
    if (!dependencies.config.web.enabled) return nullptr;
    return std::make_unique<web::Server>(dependencies);
} catch (const std::exception& error) {
    log::error("Web admin server failed", {{"error", error.what()}});
    return nullptr;
}

}  // namespace qv
