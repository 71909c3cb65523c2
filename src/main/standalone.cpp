#include "main/run_modes.h"

#include "base/log.h"
#include "base/restart.h"
#include "bot/bot.h"
#include "main/web_interface.h"
#include "storage/create_storage.h"
#include "update/update_loop.h"

namespace qv {
namespace {

RconClient connect_rcon(const ServerSection& server) {
    const SocketAddress address =
        resolve_host_port(server.effective_rcon_ip(), server.effective_rcon_port());
    log::info("RCON client configured", {{"addr", address.text()}});
    return RconClient(address, server.rcon_password);
}

// Returns whether the bot should restart.
bool run_bot(const QuorvaneConfig& config, const std::string& config_path) {
    const RconClient rcon = connect_rcon(config.server);
    const auto storage = create_storage(config.quorvane.database);
    log::info("Database connected");

    Bot bot(config, config_path, rcon, *storage, standalone_wording);
    const auto web = start_web_interface({config, config_path, *storage, &bot.context()});
    const std::jthread updates = update::start_update_loop_if_enabled(config.update);
    bot.run([&](const Event& event) {
        if (web) web->send(event);
    });
    return bot.restart_requested();
}

}  // namespace

void run_standalone(const QuorvaneConfig& config, const std::string& config_path) {
    log::info("Starting in STANDALONE mode");
    const bool restart = run_bot(config, config_path);
    log::info("Quorvane shutdown complete");
    if (restart) restart_process();
}

}  // namespace qv
