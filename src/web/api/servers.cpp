#include <optional>
#include <string>
#include <vector>

#include "base/log.h"
#include "model/fleet.h"
#include "web/fleet.h"
#include "web/removal.h"
#include "web/route.h"

namespace qv::web {
namespace {

struct ServerInfo {
    std::int64_t id = 0;
    std::string name;
    std::string address;
    std::uint16_t port = 0;
    std::string status;
    std::optional<std::string> current_map;
    std::uint32_t player_count = 0;
    std::uint32_t max_clients = 0;
    std::optional<std::string> last_seen;
    bool online = false;
    std::string update_channel;
    std::uint64_t update_interval = 0;
    bool update_enabled = false;
    std::optional<std::string> build_hash;
    std::optional<std::string> version;

    QV_RECORD(ServerInfo,
              QV_FIELD(id),
              QV_FIELD(name),
              QV_FIELD(address),
              QV_FIELD(port),
              QV_FIELD(status),
              QV_FIELD(current_map),
              QV_FIELD(player_count),
              QV_FIELD(max_clients),
              QV_FIELD(last_seen),
              QV_FIELD(online),
              QV_FIELD(update_channel),
              QV_FIELD(update_interval),
              QV_FIELD(update_enabled),
              QV_FIELD(build_hash).omit_absent(),
              QV_FIELD(version).omit_absent());
};

struct ServersListResponse {
    std::vector<ServerInfo> servers;

    QV_RECORD(ServersListResponse,
              QV_FIELD(servers));
};

ServerInfo server_info(const sync::Master* master, const GameServer& server) {
    const bool online =
        (master && master->connections.contains(server.id)) || seen_recently(server.last_seen);
    const auto reported = master ? master->client_versions.get(server.id) : std::nullopt;
    return {.id = server.id,
            .name = server.name,
            .address = server.address,
            .port = server.port,
            .status = online ? server.status : "offline",
            .current_map = server.current_map,
            .player_count = server.player_count,
            .max_clients = server.max_clients,
            .last_seen =
                server.last_seen ? std::optional(rfc3339_offset(*server.last_seen)) : std::nullopt,
            .online = online,
            .update_channel = server.update_channel,
            .update_interval = server.update_interval,
            .update_enabled = server.update_enabled,
            .build_hash = reported ? reported->build_hash : std::nullopt,
            .version = reported ? reported->version : std::nullopt};
}

Response list_servers(const Call& call) try {
    ServersListResponse response;
    for (const GameServer& server : call.storage().get_servers()) {
        response.servers.push_back(server_info(call.master(), server));
    }
    return json(response);
} catch (const StorageError& error) {
    log::error("Failed to list servers", {{"error", error.what()}});
    throw;
}

Response get_server(const Call& call) {
    const auto server = find_server(call, call.id());
    return server ? json(server_info(call.master(), *server)) : status_only(404);
}

Response delete_server(const Call& call) {
    const auto id = call.id();
    const auto server = find_server(call, id);
    // Before the row goes: commands are only sent to a connection that matches a stored server.
    const auto warning = server && call.master() ? uninstall_server(call, *server) : std::nullopt;

    try {
        call.storage().delete_server(id);
    } catch (const StorageError& error) {
        log::error("Failed to delete server", {{"error", error.what()}});
        throw;
    }
    log::info("Server removed from master", {{"server_id", id}});
    return removal_response(warning);
}

}  // namespace

RouteTable server_routes() {
    using enum Guard;
    static constexpr Route routes[] = {
        {"GET", "/servers", AuthUser, list_servers, "List the managed servers"},
        {"GET", "/servers/:id", AuthUser, get_server, "One managed server"},
        {"DELETE", "/servers/:id", AdminOnly, delete_server,
         "Uninstall a bot with its game server and delete its record"},
    };
    return routes;
}

}  // namespace qv::web
