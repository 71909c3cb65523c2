#include <chrono>

#include "base/build_id.h"
#include "base/error.h"
#include "base/log.h"
#include "base/thread.h"
#include "sync/handlers/handlers.h"
#include "update/install.h"
#include "update/live_settings.h"
#include "update/manifest.h"

namespace qv::sync {
namespace {

// Lets the answer reach the master before the process is replaced.
constexpr std::chrono::seconds answer_time(2);

}  // namespace

response::Version handle(const request::GetVersion&, HandlerContext&) {
    return {std::string(version()), std::string(build_hash()), std::string(git_commit()),
            std::string(build_timestamp()), std::string(platform)};
}

response::Restarting handle(const request::Restart&, HandlerContext& context) {
    log::info("Restart requested by master", {{"build", build_hash()}});
    context.restart_job.start("restart", [](const std::stop_token& stop) {
        if (!sleep_for(answer_time, stop)) return;
        log::info("Restarting client process now");
        update::restart();
    });
    return {std::string(build_hash())};
}

ClientResponse handle(const request::ForceUpdate& request, HandlerContext& context) {
    if (request.update_url.value_or("").empty()) throw Error("Master did not supply an update URL");
    if (context.update_job.running()) throw Error("An update is already in progress");
    std::string channel = request.channel.value_or("");
    if (channel.empty()) channel = context.update_settings.get().channel;

    const std::string current(build_hash());
    std::optional<update::UpdateAvailable> offered;
    try {
        offered = update::check_for_update(*request.update_url, channel, current, context.stop);
    } catch (const Error& error) {
        log::error("Force-update: manifest check failed", {{"error", error.what()}});
        throw Error("Update check failed: {}", error.what());
    }
    if (!offered) {
        log::info("Force-update: already up to date", {{"build", current}});
        return response::AlreadyUpToDate{current};
    }

    const auto& [manifest, target] = *offered;
    log::info("Force-update triggered by master — spawning background apply/restart",
              {{"current", current}, {"target", manifest.build_hash}});
    context.update_job.start("force-update", [target = target](const std::stop_token& stop) {
        if (sleep_for(answer_time, stop)) update::install_and_restart(target, "Force-update", stop);
    });
    return response::UpdateTriggered{current, manifest.build_hash, manifest.version, target.size};
}

}  // namespace qv::sync
