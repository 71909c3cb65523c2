#include "base/file.h"
#include "base/text.h"
#include "gamefiles/browse.h"
#include "gamefiles/config_checks.h"
#include "gamefiles/game_file.h"
#include "gamefiles/game_log_check.h"
#include "gamefiles/paths.h"
#include "web/route.h"

// The game files on this process's own host. Administrators may name any path.
namespace qv::web {
namespace {

namespace fs = std::filesystem;
using gamefiles::ServerCfg;
using sync::ConfigCheck;

struct ServerCfgRequest {
    std::string path;

    QV_RECORD(ServerCfgRequest,
              QV_FIELD(path));
};

constexpr gamefiles::ExpectedValue log_sync{
    .key = "g_logsync",
    .value = "1",
    .status = "error",
    .ok = "Log sync is enabled (writes flushed immediately).",
    .wrong = R"(g_logsync is "{}" but must be "1" for the bot to read events in real time.)",
    .missing = R"(g_logsync is not set. Must be "1" for real-time log reading.)"};

constexpr gamefiles::ExpectedValue console_log{
    .key = "logfile",
    .value = "2",
    .status = "warning",
    .ok = "Console logfile level is 2 (full logging).",
    .wrong = R"(logfile is "{}". Recommend "2" for full console logging.)",
    .missing = R"(logfile not set. Recommend "2" for full console logging.)"};

constexpr gamefiles::ExpectedValue strict_auth{
    .key = "sv_strictAuth",
    .value = "1",
    .status = "warning",
    .ok = "Strict auth is enabled. Player auth names will be tracked.",
    .wrong = R"(sv_strictAuth is "{}". Recommend "1" to enable player auth tracking.)",
    .missing = R"(sv_strictAuth not set. Recommend "1" for player auth tracking.)"};

ConfigCheck compare_rcon_password(const std::string& found, const std::string& configured) {
    if (found.empty()) {
        return {"rconPassword", "error",
                "No RCON password set. The bot requires RCON to manage the server.", "rconPassword",
                ""};
    }
    if (found == configured)
        return {"rconPassword", "ok", "RCON password matches bot configuration."};
    return {"rconPassword", "error",
            "RCON password does NOT match bot configuration. The bot cannot send server commands."};
}

ConfigCheck compare_port(std::uint16_t found, std::uint16_t configured) {
    if (found == configured) {
        return {"net_port", "ok", fmt::format("Server port {} matches bot configuration.", found)};
    }
    return {"net_port", "error",
            fmt::format("Server port is {} but bot is configured for port {}.", found, configured)};
}

std::vector<ConfigCheck> check_against_bot(const ServerCfg& cfg, const ServerSection& server) {
    std::vector checks{gamefiles::check_g_log(cfg),
                       gamefiles::check_value(cfg, log_sync),
                       gamefiles::check_g_logroll(cfg),
                       gamefiles::check_value(cfg, console_log),
                       compare_rcon_password(cfg.rcon_password(), server.rcon_password),
                       gamefiles::check_value(cfg, strict_auth)};
    if (const auto port = cfg.net_port()) checks.push_back(compare_port(*port, server.port));
    if (const auto game_type = gamefiles::check_g_gametype(cfg)) checks.push_back(*game_type);
    return checks;
}

std::vector<std::string> map_rotation(const ServerCfg& cfg) {
    std::vector<std::string> maps;
    for (const sync::CfgSetting& setting : cfg.settings) {
        if (setting.value.starts_with("map ")) maps.push_back(setting.value.substr(4));
        if (setting.value.starts_with("ut4_")) maps.push_back(setting.value);
    }
    return maps;
}

Response analyze_server_cfg(const Call& call) {
    const fs::path path = expand_home(call.body<ServerCfgRequest>().path);
    if (!gamefiles::has_cfg_extension(path)) throw Failure(400, "Only .cfg files can be read.");
    const std::string text =
        or_fail(400, "Cannot read file: ", [&] { return gamefiles::read_game_file(path); });

    const ServerCfg cfg = gamefiles::parse_server_cfg(text);
    return json({{"checks", record::to_value(check_against_bot(cfg, call.app.config.server))},
                 {"commands", cfg.commands},
                 {"map_rotation", map_rotation(cfg)},
                 {"raw", text},
                 {"settings", record::to_value(cfg.settings)}});
}

Response save_server_cfg(const Call& call) {
    const Json body = call.body<Json>();
    const auto requested = text_at(body, "path");
    if (!requested) throw Failure(400, "Missing 'path' field.");
    const fs::path path = expand_home(*requested);
    if (!gamefiles::has_cfg_extension(path)) throw Failure(400, "Only .cfg files can be written.");
    if (std::error_code error; !fs::exists(path, error)) throw Failure(400, "File does not exist.");
    const auto content = text_at(body, "content");
    if (!content) throw Failure(400, "Missing 'content' field.");

    or_fail(500, "Cannot write file: ", [&] {
        gamefiles::write_game_file(path, *content, gamefiles::IfMissing::fail);
    });
    call.audit("server_cfg_update", "Updated server config: {}", *requested);
    return json(
        {{"message", "Server config saved. Restart the game server for changes to take effect."},
         {"status", "ok"}});
}

fs::path resolve_directory(const fs::path& path) {
    if (!path.is_absolute()) throw Failure(400, "Path must be absolute.");
    fs::path directory =
        or_fail(400, "Invalid path: ", [&] { return gamefiles::resolve_path(path); });
    if (std::error_code error; !fs::is_directory(directory, error)) {
        throw Failure(400, "Path is not a directory.");
    }
    return directory;
}

Response browse_files(const Call& call) {
    const std::string path = text_at(call.body<Json>(), "path").value_or("");
    const fs::path directory = resolve_directory(path.empty() ? "/" : expand_home(path));

    std::vector<sync::DirEntry> entries =
        or_fail(400, "", [&] { return gamefiles::browse_directory(directory); });
    for (sync::DirEntry& entry : entries) {
        if (entry.is_dir) entry.size = 0;
    }
    std::optional<std::string> parent;
    if (directory.has_relative_path()) parent = repair_utf8(directory.parent_path().string());
    return json({{"entries", record::to_value(entries)},
                 {"parent", or_null(parent)},
                 {"path", repair_utf8(directory.string())}});
}

Response check_game_log(const Call& call) {
    const std::string path = text_at(call.body<Json>(), "path").value_or("");
    return json({{"data", record::to_value(gamefiles::check_game_log(path))},
                 {"response_type", "GameLogCheck"}});
}

}  // namespace

RouteTable server_cfg_routes() {
    using enum Guard;
    static constexpr Route routes[] = {
        {"POST", "/config/server-cfg", AdminOnly, analyze_server_cfg,
         "Read and check a server.cfg"},
        {"POST", "/config/server-cfg/save", AdminOnly, save_server_cfg, "Overwrite a .cfg file"},
        {"POST", "/config/browse", AdminOnly, browse_files, "List subdirectories and .cfg files"},
        {"POST", "/config/check-game-log", AdminOnly, check_game_log,
         "Check the path of a game log"},
    };
    return routes;
}

}  // namespace qv::web
