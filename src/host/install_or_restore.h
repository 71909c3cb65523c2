#pragma once

#include <filesystem>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "host/systemd.h"

namespace qv::host {

// Runs an installation of a service that may be installed already: `prepare` changes only files,
// `install` also the unit. If one throws, the files that existed and the drop-in are restored, and
// the unit is enabled and running only if it was before `install`. It is restarted if it has
// another process by then. The error is thrown again.
void install_or_restore(const std::string& unit, const DropIn& drop_in,
                        const std::vector<std::filesystem::path>& files,
                        const std::function<void()>& prepare, const std::function<void()>& install);

// The same for a game server, with its server.cfg and executable.
void install_game_or_restore(const std::filesystem::path& unit_dir, std::string_view slug,
                             const std::filesystem::path& install_dir,
                             const std::function<void()>& prepare,
                             const std::function<void()>& install);

}  // namespace qv::host
