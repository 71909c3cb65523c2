#include "sync/handlers/install_job.h"

#include "base/critical_section.h"
#include "base/error.h"
#include "base/log.h"
#include "base/thread.h"

namespace qv::sync {

void InstallJob::start(std::string stage, std::uint8_t percent, Work work) {
    state_.change([&](State& state) {
        if (state.running) throw Error("An installation is already in progress");
        state = {.progress = {std::move(stage), percent}, .running = true};
    });
    try {
        thread_ = start_thread("install", std::bind_front(&InstallJob::run, this, std::move(work)));
    } catch (...) {
        state_.change([](State& state) { state = {}; });
        throw;
    }
}

void InstallJob::set_stage(std::string stage, std::uint8_t percent) {
    state_.change([&](State& state) { state.progress = {std::move(stage), percent}; });
}

ClientResponse InstallJob::status() const {
    const State state = state_.get();
    if (state.result) return *state.result;
    return state.progress;
}

void InstallJob::run(const Work& work, const std::stop_token& stop) {
    const CriticalSection critical;
    try {
        response::InstallComplete result = work(stop);
        const auto earlier = delivered_.get().version;
        state_.change([&](State& state) { state = {.result = std::move(result)}; });
        delivered_.newer_than(earlier, std::chrono::seconds(10), stop);
    } catch (const std::exception& error) {
        log::warn("Game server installation failed", {{"error", error.what()}});
        state_.change([&](State& state) {
            state = {.progress = {"error", state.progress.percent, error.what()}};
        });
    }
}

}  // namespace qv::sync
