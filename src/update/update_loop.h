#pragma once

#include <chrono>
#include <functional>
#include <stop_token>
#include <thread>

#include "config/config.h"
#include "update/live_settings.h"

namespace qv::update {

// Installs the channel's build and restarts into it, unless updates are disabled. Returns when
// there is nothing to install, a step fails, or check and download take longer than `limit`: the
// process must start, and its update loop tries again. Errors are logged.
void startup_update_check(const UpdateSection& settings,
                          std::chrono::nanoseconds limit = std::chrono::seconds(20));

struct LoopOptions {
    std::function<void()> pre_restart_hook = {};  // runs after each installation
    std::chrono::nanoseconds first_check = std::chrono::seconds(30);
};

// Checks for updates at the current interval and installs them. Returns on a stop request, or after
// an installation when `auto_restart` is off.
void run_update_loop(const LiveSettings& settings, const std::stop_token& stop,
                     const LoopOptions& options = {});

// Runs the loop on a thread. The settings must outlive it.
std::jthread start_update_loop(const LiveSettings& settings, LoopOptions options = {});

// For a process whose settings never change. Starts no thread when updates are disabled.
std::jthread start_update_loop_if_enabled(const UpdateSection& settings);

}  // namespace qv::update
