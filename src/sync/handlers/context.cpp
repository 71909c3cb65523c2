#include "sync/handlers/context.h"

#include "base/error.h"
#include "base/log.h"

namespace qv::sync {

const BotContext& HandlerContext::require_bot(std::string_view operation) const {
    if (const BotContext* attached = bot) return *attached;
    throw Error("{} is unavailable — bot not fully initialised", operation);
}

QuorvaneConfig HandlerContext::current_config() const {
    try {
        return QuorvaneConfig::from_file(config_path);
    } catch (const Error& error) {
        log::warn("Cannot load the configuration file", {{"error", error.what()}});
        return {};
    }
}

}  // namespace qv::sync
