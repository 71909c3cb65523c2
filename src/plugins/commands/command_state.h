#pragma once

#include <chrono>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "model/client.h"

namespace qv {

// State shared by the plugins that implement chat commands.
struct CommandState {
    struct Vote {
        std::string command;  // as the player called it: "g_nextmap ut4_casa"
        std::chrono::steady_clock::time_point called;
        std::vector<Client> players;  // who was connected then
    };

    std::vector<std::string> rules;
    std::map<std::string, std::string> spam_messages;  // by keyword
    std::optional<Vote> vote;
    bool everyone_is_muted = false;
    std::chrono::steady_clock::time_point started = std::chrono::steady_clock::now();
};

}  // namespace qv
