#include <algorithm>
#include <optional>
#include <string>
#include <vector>

#include "base/log.h"
#include "base/pattern.h"
#include "base/text.h"
#include "plugins/catalog.h"
#include "sync/master/server_config.h"
#include "web/fleet.h"
#include "web/route.h"

namespace qv::web {
namespace {

struct ServerConfigResponse {
    std::int64_t server_id = 0;
    std::optional<sync::ServerConfigPayload> config;
    std::int64_t config_version = 0;

    QV_RECORD(ServerConfigResponse,
              QV_FIELD(server_id),
              QV_FIELD(config),
              QV_FIELD(config_version));
};

struct UpdatePluginRequest {
    std::optional<bool> enabled;
    std::optional<Json> settings;

    QV_RECORD(UpdatePluginRequest,
              QV_FIELD(enabled).defaulted(),
              QV_FIELD(settings).defaulted());
};

void check_required_fields(const sync::ServerConfigPayload& config) {
    if (config.address.empty() || config.address == "0.0.0.0") {
        throw CommandFailure(400, "Game server address is required");
    }
    if (config.port == 0) throw CommandFailure(400, "Game server port is required");
    if (config.rcon_password.empty()) throw CommandFailure(400, "RCON password is required");
}

// Only the form is checked: a name may resolve on the bot's host and not on the master's.
void check_host_syntax(std::string_view key, const std::string& host) {
    static const Pattern name(R"(^[\w.-]+$)");
    static const Pattern ipv6(R"(^(\[)?[[:xdigit:]]*(:[[:xdigit:].]*){2,8}(%[\w.-]+)?(?(1)\])$)");
    if (name.found_in(host) || ipv6.found_in(host)) return;
    throw CommandFailure(400, "{}: '{}' is not a host name or an IP address", key, host);
}

void check_plugins(const sync::ServerConfigPayload& stored,
                   const sync::ServerConfigPayload& config) try {
    check_changed_plugins(record::to_value(stored.plugins), record::to_value(config.plugins));
} catch (const Error& error) {
    throw CommandFailure(400, error.what());
}

void check_changes(const GameServer& server, const sync::ServerConfigPayload& config) {
    const auto stored = sync::readable_config(server).value_or(sync::ServerConfigPayload{});
    if (config.address != stored.address) check_host_syntax("address", config.address);
    if (config.rcon_ip && config.rcon_ip != stored.rcon_ip) {
        check_host_syntax("rcon_ip", *config.rcon_ip);
    }
    check_plugins(stored, config);
}

// A bare file name refers to the game's default directory. The bot expands the "~".
std::optional<std::string> normalized_game_log(const std::string& game_log) {
    const std::string_view name = trim(game_log);
    if (name.empty()) return std::nullopt;
    if (name.find_first_of("/\\") != std::string_view::npos) return std::string(name);

    const std::string resolved = fmt::format("~/.q3a/q3ut4/{}", name);
    log::info("Resolving bare game_log filename to default Linux path",
              {{"original", name}, {"resolved", resolved}});
    return resolved;
}

// Without a stored configuration the RCON password is empty, which tells the bot to keep its own
// server settings. The result always has a plugin list.
sync::ServerConfigPayload config_with_plugins(const GameServer& server) try {
    auto config = sync::stored_config(server).value_or(sync::ServerConfigPayload{
        .address = server.address, .port = server.port, .rcon_password = ""});
    if (!config.plugins) config.plugins.emplace();
    return config;
} catch (const record::ReadError& error) {
    throw Failure(500, "Stored configuration cannot be read: {}", error.what());
}

void edit_plugin(std::vector<sync::PluginConfigPayload>& plugins, const std::string& name,
                 const UpdatePluginRequest& edit) {
    auto plugin = std::ranges::find(plugins, name, &sync::PluginConfigPayload::name);
    if (plugin == plugins.end()) plugin = plugins.insert(plugin, {.name = name});
    if (edit.enabled) plugin->enabled = *edit.enabled;
    if (edit.settings) plugin->settings = *edit.settings;
}

Response get_server_config(const Call& call) {
    const auto server = find_server(call, call.id());
    if (!server) return status_only(404);
    return json(
        ServerConfigResponse{server->id, sync::readable_config(*server), server->config_version});
}

Response update_server_config(const Call& call) try {
    const auto id = call.id();
    auto config = call.body<sync::ServerConfigPayload>();
    config.address = std::string(trim(config.address));
    if (config.rcon_ip) config.rcon_ip = std::string(trim(*config.rcon_ip));
    check_required_fields(config);
    if (const auto server = call.storage().get_server(id)) check_changes(*server, config);
    if (config.game_log) config.game_log = normalized_game_log(*config.game_log);

    if (!sync::persist_server_config(call.storage(), call.master(), id, config)) {
        throw CommandFailure(404, "Server not found");
    }
    return command_ok("Configuration saved and pushed");
} catch (const StorageError& error) {
    log::error("Failed to save server config", {{"error", error.what()}});
    throw CommandFailure(500, "Failed to save configuration: {}", error.what());
}

Response server_list_plugins(const Call& call) {
    const auto server = find_server(call, call.id());
    if (!server) throw CommandFailure(404, "Server not found");
    const Json stored = record::to_value(*config_with_plugins(*server).plugins);
    return json(
        {{"catalog", record::to_value(catalog())}, {"overrides", stored}, {"plugins", stored}});
}

Response server_update_plugin(const Call& call) try {
    const auto id = call.id();
    const std::string name = call.path.text("plugin_name");
    const auto edit = call.body<UpdatePluginRequest>();

    const auto version =
        sync::change_server_config(call.storage(), call.master(), id, [&](GameServer& server) {
            const sync::ServerConfigPayload stored = config_with_plugins(server);
            sync::ServerConfigPayload config = stored;
            edit_plugin(*config.plugins, name, edit);
            check_plugins(stored, config);
            return config;
        });
    if (!version) throw CommandFailure(404, "Server not found");
    const std::string message =
        fmt::format("Plugin '{}' updated; client will pick up on next heartbeat", name);
    return json({{"config_version", *version}, {"message", message}, {"ok", true}});
} catch (const StorageError& error) {
    throw Failure(500, "Save failed: {}", error.what());
}

}  // namespace

RouteTable managed_config_routes() {
    using enum Guard;
    static constexpr Route routes[] = {
        {"GET", "/servers/:id/config", AdminOnly, get_server_config,
         "The stored configuration of a bot"},
        {"PUT", "/servers/:id/config", AdminOnly, update_server_config,
         "Replace a bot's configuration"},
        {"GET", "/servers/:id/plugins", AdminOnly, server_list_plugins,
         "A bot's stored plugin entries and the catalog"},
        {"PUT", "/servers/:id/plugins/:plugin_name", AdminOnly, server_update_plugin,
         "Enable, disable or configure a bot's plugin"},
    };
    return routes;
}

}  // namespace qv::web
