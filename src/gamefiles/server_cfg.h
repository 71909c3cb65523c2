#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "sync/protocol/files.h"

namespace qv::gamefiles {

// The lines of a game server's ".cfg" file. Comments, empty lines and a `set` without a value are
// left out.
struct ServerCfg {
    std::vector<sync::CfgSetting> settings;  // in file order, with repeats; keys as written
    std::vector<std::string> commands;       // all other lines, trimmed

    // The value of the last line that sets the variable. Names match in any case.
    std::optional<std::string> value(std::string_view name) const;

    // `rconPassword` when it is set, even if empty; else `sv_rconPassword`; else empty.
    std::string rcon_password() const;
    // `net_port`; nullopt when it is not set or not a port number.
    std::optional<std::uint16_t> net_port() const;
    // `g_log`; nullopt when unset or empty. A relative one is joined to the directory of
    // `cfg_path`, or to "~/.q3a/q3ut4", where the game writes by default, if the file exists only
    // there.
    std::optional<std::string> game_log(const std::filesystem::path& cfg_path) const;
};

// `set`, `seta`, `sets` and `setu`, in any case, set a variable. As in the game, a quoted value
// ends at its closing quote and an unquoted one at "//".
ServerCfg parse_server_cfg(std::string_view text);

}  // namespace qv::gamefiles
