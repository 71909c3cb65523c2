#include "update/update_loop.h"

#include <exception>
#include <optional>

#include "base/build_id.h"
#include "base/critical_section.h"
#include "base/log.h"
#include "base/thread.h"
#include "update/install.h"

namespace qv::update {
namespace {

// A release whose manifest names another build id than the executable's own would otherwise be
// installed and restarted for ever.
std::optional<UpdateAvailable> find_other_build(const UpdateSection& settings,
                                                const std::stop_token& stop) {
    auto update = check_for_update(settings.url, settings.channel, build_hash(), stop);
    if (!update || !is_running(update->target)) return update;
    log::warn("Update manifest names another build id for the running executable",
              {{"current", build_hash()}, {"available", update->manifest.build_hash}});
    return std::nullopt;
}

void log_offer(std::string_view message, const UpdateManifest& manifest) {
    log::info(message, {{"current", build_hash()},
                        {"available", manifest.build_hash},
                        {"version", manifest.version}});
}

// Returns whether a build was installed.
bool check_and_install(const UpdateSection& settings, const std::stop_token& stop) try {
    log::info("Checking for updates...", {{"channel", settings.channel}});
    const auto update = find_other_build(settings, stop);
    if (!update) {
        log::info(fmt::format("Up to date (build {})", build_hash()));
        return false;
    }
    log_offer("Update available!", update->manifest);
    install_update(update->target, stop);
    return true;
} catch (const InstallError& error) {
    log::error(error.stage == InstallError::Stage::Download ? "Failed to download update"
                                                            : "Failed to apply update",
               {{"error", error.what()}});
    return false;
} catch (const std::exception& error) {
    log::warn("Update check failed", {{"error", error.what()}});
    return false;
}

}  // namespace

void startup_update_check(const UpdateSection& settings, std::chrono::nanoseconds limit) try {
    if (!settings.enabled) return;
    std::stop_source deadline;
    const std::jthread timer = start_thread("update-limit", [&](const std::stop_token& stop) {
        if (!sleep_for(limit, stop)) return;
        log::warn("Startup update check reached its time limit");
        deadline.request_stop();
    });
    log::info("Startup update check...",
              {{"url", settings.url}, {"channel", settings.channel}, {"build", build_hash()}});
    const auto update = find_other_build(settings, deadline.get_token());
    if (!update) {
        log::info("Startup update check: up to date");
        return;
    }
    log_offer("Startup update check: newer build available — applying before init",
              update->manifest);
    install_update(update->target, deadline.get_token());
    log::info("Startup update applied, restarting into new binary...");
    restart();
} catch (const InstallError& error) {
    log::warn(error.stage == InstallError::Stage::Download
                  ? "Startup update: download/verify failed — continuing with current build"
                  : "Startup update: apply failed — continuing with current build",
              {{"error", error.what()}});
} catch (const std::exception& error) {
    log::warn("Startup update check failed (continuing with current build)",
              {{"error", error.what()}});
}

void run_update_loop(const LiveSettings& settings, const std::stop_token& stop,
                     const LoopOptions& options) {
    const UpdateSection initial = settings.get();
    log::info("Auto-update checker started", {{"url", initial.url},
                                              {"channel", initial.channel},
                                              {"interval_secs", initial.check_interval},
                                              {"build", build_hash()}});
    for (auto wait = options.first_check;;
         wait = saturating_seconds(settings.get().check_interval)) {
        if (!sleep_for(wait, stop)) return;
        const UpdateSection current = settings.get();
        if (current.enabled && check_and_install(current, stop)) break;
    }

    if (options.pre_restart_hook) {
        log::info("Running pre-restart hook before exec");
        options.pre_restart_hook();
    }
    if (!initial.auto_restart) {
        log::info("Update applied. Restart the bot to use the new version.");
        return;
    }
    log::info("Update applied, restarting...");
    // A fix job can delay the restart for a long time; a shutdown meanwhile must not wait for it.
    if (wait_for_critical_sections(stop)) restart();
}

std::jthread start_update_loop(const LiveSettings& settings, LoopOptions options) {
    return start_thread("update",
                        [&settings, options = std::move(options)](const std::stop_token& stop) {
                            run_update_loop(settings, stop, options);
                        });
}

std::jthread start_update_loop_if_enabled(const UpdateSection& settings) {
    if (!settings.enabled) return {};
    return start_thread("update", [settings](const std::stop_token& stop) {
        run_update_loop(LiveSettings(settings), stop);
    });
}

}  // namespace qv::update
