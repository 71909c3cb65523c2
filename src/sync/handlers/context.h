#pragma once

#include <atomic>
#include <filesystem>
#include <stop_token>
#include <string>
#include <string_view>

#include "base/background_tasks.h"
#include "config/config.h"
#include "host/environment.h"
#include "sync/handlers/install_job.h"
#include "update/live_settings.h"

namespace qv {
class Storage;
struct BotContext;
}  // namespace qv

namespace qv::sync {

// What the request handlers work with. There is one per process, used by the thread that carries
// out the requests.
struct HandlerContext {
    Storage& storage;
    const std::filesystem::path config_path;
    const std::string server_name;
    const update::LiveSettings& update_settings;
    std::atomic<const BotContext*> bot = nullptr;  // set by another thread once the bot is built
    std::stop_token stop = {};                     // ends a long request
    const host::Environment environment = host::Environment::standard(update_settings.get().url);

    BackgroundTasks restart_job = {};
    BackgroundTasks update_job = {};
    InstallJob install_job = {};

    // Throws Error "{operation} is unavailable — bot not fully initialised" while there is no bot.
    const BotContext& require_bot(std::string_view operation) const;

    // The configuration as the file has it now; default values when the file does not load.
    QuorvaneConfig current_config() const;
};

}  // namespace qv::sync
