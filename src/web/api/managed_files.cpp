#include <string>

#include "base/log.h"
#include "web/fleet.h"
#include "web/route.h"

namespace qv::web {
namespace {

using namespace std::chrono_literals;

struct BrowseFilesRequest {
    std::string path;

    QV_RECORD(BrowseFilesRequest,
              QV_FIELD(path).defaulted());
};

Response server_get_server_cfg(const Call& call) {
    return ManagedBot(call).relay(sync::request::GetServerCfg{}, 15s);
}

Response server_save_server_cfg(const Call& call) {
    return ManagedBot(call).relay(call.body<sync::request::SaveConfigFile>(), 15s);
}

Response scan_server_configs(const Call& call) {
    const ManagedBot bot(call);
    log::info("Scanning for config files on client", {{"server_id", bot.id()}});
    return bot.relay(sync::request::ScanConfigFiles{}, 60s);
}

Response parse_server_config(const Call& call) {
    const ManagedBot bot(call);
    const auto request = call.body<sync::request::ParseConfigFile>();
    log::info("Parsing config file on client", {{"server_id", bot.id()}, {"path", request.path}});
    return bot.relay(request, 60s);
}

Response browse_server_files(const Call& call) {
    const ManagedBot bot(call);
    const auto body = call.body<BrowseFilesRequest>();
    log::info("Browsing files on client", {{"server_id", bot.id()}, {"path", body.path}});
    return bot.relay(sync::request::BrowseFiles{body.path}, 30s);
}

Response check_server_game_log(const Call& call) {
    const ManagedBot bot(call);
    const auto request = call.body<sync::request::CheckGameLog>();
    log::info("Checking game log on client", {{"server_id", bot.id()}, {"path", request.path}});
    return bot.relay(request, 15s);
}

}  // namespace

RouteTable managed_file_routes() {
    using enum Guard;
    static constexpr Route routes[] = {
        {"GET", "/servers/:id/server-cfg", AdminOnly, server_get_server_cfg, "Read server.cfg"},
        {"PUT", "/servers/:id/server-cfg", AdminOnly, server_save_server_cfg,
         "Save a game configuration file"},
        {"POST", "/servers/:id/scan-configs", AdminOnly, scan_server_configs,
         "Find game configuration files on the bot's host"},
        {"POST", "/servers/:id/parse-config", AdminOnly, parse_server_config,
         "Read and check a game configuration file"},
        {"POST", "/servers/:id/browse", AdminOnly, browse_server_files,
         "List a directory on the bot's host"},
        {"POST", "/servers/:id/check-game-log", AdminOnly, check_server_game_log,
         "Check that the bot can follow a game log"},
    };
    return routes;
}

}  // namespace qv::web
