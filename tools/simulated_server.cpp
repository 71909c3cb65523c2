// The simulated game server as a program, started like the real one:
//
//     simulated_server +set fs_homepath DIRECTORY +set net_port PORT +exec server.cfg
//
// It has one player, who says "playing on port PORT" every two seconds.

#include <fmt/format.h>

#include <chrono>
#include <filesystem>
#include <map>
#include <string>
#include <thread>

#include "base/file.h"
#include "base/text.h"
#include "gamefiles/server_cfg.h"
#include "support/game_server.h"

int main(int argc, char** argv) {
    using namespace qv;

    std::map<std::string, std::string> settings;
    for (int i = 1; i + 2 < argc; ++i) {
        if (std::string_view(argv[i]) == "+set") settings[argv[i + 1]] = argv[i + 2];
    }
    const auto cfg_path = std::filesystem::path(settings.at("fs_homepath")) / "q3ut4/server.cfg";
    const auto cfg = gamefiles::parse_server_cfg(read_file(cfg_path));

    test::GameServer server({.password = cfg.rcon_password(),
                             .log = cfg.game_log(cfg_path).value(),
                             .port = parse_number<std::uint16_t>(settings.at("net_port")).value()});
    server.join(3, {.name = "Rico", .team = Team::Red});
    while (true) {
        std::this_thread::sleep_for(std::chrono::seconds(2));
        server.say(3, fmt::format("playing on port {}", server.port()));
    }
}
