#pragma once

#include <filesystem>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "host/systemd.h"

namespace qv::host {

// Runs an installation of a service that may be installed already. If it throws, the drop-in and
// those of the files that existed get their earlier contents, and an installed unit that has
// another process by then is restarted. The error is thrown again.
void install_or_restore(const std::string& unit, const DropIn& drop_in,
                        const std::vector<std::filesystem::path>& files,
                        const std::function<void()>& install);

// The same for a game server, with its server.cfg and executable.
void install_game_or_restore(const std::filesystem::path& unit_dir, std::string_view slug,
                             const std::filesystem::path& install_dir,
                             const std::function<void()>& install);

}  // namespace qv::host
