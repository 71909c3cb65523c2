#include "main/web_interface.h"

#include <exception>

#include "base/log.h"
#include "base/thread.h"
#include "config/config.h"

namespace qv {

std::jthread start_web_interface(const web::Services& services) {
    if (!services.config.web.enabled) return {};
    return start_thread("web", [services](const std::stop_token& stop) {
        try {
            web::start_server(services, stop);
        } catch (const std::exception& error) {
            log::error("Web admin server failed", {{"error", error.what()}});
        }
    });
}

}  // namespace qv
