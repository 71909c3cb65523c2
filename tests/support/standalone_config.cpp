#include "support/standalone_config.h"

#include <fmt/format.h>

namespace qv::test {

std::string standalone_config(const GameServer& game, std::string_view database,
                              std::string_view game_log) {
    return fmt::format(
        "[quorvane]\nbot_name = 'b'\ndatabase = '{}'\nlogfile = ''\n"
        "[server]\npublic_ip = '127.0.0.1'\nport = {}\nrcon_password = '{}'\ndelay = 0.05\n{}"
        "[update]\nenabled = false\n",
        database, game.port(), game.password(),
        game_log.empty() ? "" : fmt::format("game_log = '{}'\n", game_log));
}

std::string standalone_config(const GameServer& game, std::string_view database) {
    return standalone_config(game, database, game.log_path().string());
}

}  // namespace qv::test
