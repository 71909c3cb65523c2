#pragma once

#include <fmt/format.h>

#include <string>

#include "support/game_server.h"

namespace qv::test {

// A server.cfg for that game server, laid out like the game's own example: aligned columns, a
// comment after each value, and the password's name in lower case. It belongs beside the game log.
inline std::string example_server_cfg(const GameServer& game) {
    return fmt::format(
        "// Night shift\r\n"
        "sets  \" Admin\"       \"Ann\"          // shown in the server list\r\n"
        "set   sv_hostname    \"Night shift\"  // may contain colours, such as \"^1\"\r\n"
        "set\trconpassword\t\t\"{}\"\t\t// keep it \"secret\"\r\n"
        "set   net_port       \"{}\"        // UDP\r\n"
        "set   g_log          \"{}\"    // \"\" for no log\r\n"
        "set   g_logsync      \"1\"            // 0 = buffered, 1 = at once\r\n",
        game.password(), game.port(), game.log_path().filename().string());
}

}  // namespace qv::test
