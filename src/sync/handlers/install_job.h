#pragma once

#include <cstdint>
#include <functional>
#include <stop_token>
#include <string>
#include <thread>

#include "base/guarded.h"
#include "sync/protocol/response.h"

namespace qv::sync {

// The game-server installation that is running or ran last. start() is for one thread; the other
// functions are thread-safe. The destructor cancels a running installation and waits for it.
class InstallJob {
public:
    using Work = std::function<response::InstallComplete(const std::stop_token&)>;

    // Discards the previous result and runs `work` on a thread; an exception from it becomes the
    // stage "error". Throws Error while another installation runs.
    void start(std::string stage, std::uint8_t percent, Work work);

    void set_stage(std::string stage, std::uint8_t percent);

    // InstallComplete after a success, else InstallProgress.
    ClientResponse status() const;

private:
    struct State {
        response::InstallProgress progress = {"idle"};
        std::optional<response::InstallComplete> result = {};
        bool running = false;
    };

    void run(const Work& work, const std::stop_token& stop);

    Guarded<State> state_{State{}};
    std::jthread thread_;
};

}  // namespace qv::sync
