#pragma once

#include <cstdint>
#include <functional>
#include <stop_token>
#include <string>
#include <thread>

#include "base/guarded.h"
#include "base/latest.h"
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

    // The master has received the InstallComplete. Until then, for at most 10 s, a restart of the
    // process waits: it would lose the port and the password that the master has to store.
    void set_delivered() { delivered_.set(true); }

private:
    struct State {
        response::InstallProgress progress = {"idle"};
        std::optional<response::InstallComplete> result = {};
        bool running = false;
    };

    void run(const Work& work, const std::stop_token& stop);

    Guarded<State> state_{State{}};
    Latest<bool> delivered_{false};
    std::jthread thread_;
};

}  // namespace qv::sync
