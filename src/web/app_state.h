#pragma once

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <string>

#include "aibug/fix_runner.h"
#include "base/background_tasks.h"
#include "config/config.h"
#include "core/bot_context.h"
#include "storage/storage.h"
#include "web/live_feed.h"
#include "web/rate_limiter.h"
#include "web/tokens.h"
#include "web/wait_limiter.h"

namespace qv::sync {
class Master;
}

namespace qv::web {

// The state shared by all request handlers, across threads.
struct AppState {
    const QuorvaneConfig config;  // as loaded at start-up
    const std::string config_path;
    Storage& storage;
    const BotContext* const bot_context;   // null on a master
    sync::Master* const master = nullptr;  // null except on a master
    const Tokens tokens;
    LiveFeed& live_feed;
    const int password_cost = 12;           // of new password hashes
    const std::string dummy_password_hash;  // a hash of that cost, checked when a name is unknown
    // Differs from the configured port when that is 0.
    mutable std::atomic<std::uint16_t> listening_port = config.web.port;
    mutable RateLimiter bug_submissions{std::max(config.aibug.rate_limit_per_hour, 1u),
                                        std::chrono::hours(1)};
    mutable WaitLimiter waits = {};
    mutable aibug::FixRunner fix_runner{storage, config.aibug};
    // Last, so that the tasks end before the other members do.
    mutable BackgroundTasks background_tasks = {};
};

}  // namespace qv::web
