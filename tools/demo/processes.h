#pragma once

#include <cstdint>
#include <filesystem>

namespace qv::demo {

// The usual port of the web interface, or any free one while that is taken.
std::uint16_t choose_web_port();

bool accepts_connections(std::uint16_t port);

// Kills the processes that were started with this configuration file. After a restart from the web
// interface, the executable is no longer a child of the demo.
void kill_processes_using(const std::filesystem::path& config_path);

}  // namespace qv::demo
