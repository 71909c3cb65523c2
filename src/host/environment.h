#pragma once

#include <chrono>
#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

#include "host/game_download.h"

namespace qv::host {

// Where an installation finds systemd's units and the outside services that it uses.
struct Environment {
    std::filesystem::path unit_dir;
    std::vector<UrtMirror> mirrors;
    std::vector<std::string> ip_echo_services;  // each answers a GET with the caller's address
    // How long a game server must run after its start to count as installed.
    std::chrono::nanoseconds start_check_period = std::chrono::seconds(2);

    // The first mirror is on the update server, so that an operator can serve the game.
    static Environment standard(std::string_view update_url);
};

}  // namespace qv::host
