#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "base/log.h"
#include "base/text.h"
#include "host/public_address.h"
#include "host/validation.h"
#include "model/fleet.h"
#include "sync/master/server_config.h"
#include "web/fleet.h"
#include "web/removal.h"
#include "web/route.h"

// The bots and game servers that a hub runs.
namespace qv::web {
namespace {

using namespace std::chrono_literals;

struct UninstallClientQuery {
    bool remove_data = false;
    std::optional<Storage::Id> server_id;  // uninstall only if the bot uses this record

    QV_RECORD(UninstallClientQuery,
              QV_FIELD(remove_data).defaulted(),
              QV_FIELD(server_id));
};

struct ClientActionBody {
    std::string action;

    QV_RECORD(ClientActionBody,
              QV_FIELD(action));
};

struct ReconfigureGameServerBody {
    std::uint16_t port = 0;
    std::string net_ip;
    std::vector<std::string> extra_args;

    QV_RECORD(ReconfigureGameServerBody,
              QV_FIELD(port),
              QV_FIELD(net_ip).defaulted(),
              QV_FIELD(extra_args).defaulted().logged_by_length());
};

struct HubClient {
    Storage::Id hub_id = 0;
    std::string slug;

    bool owns(const GameServer& server) const {
        return server.hub_id == hub_id && server.slug == slug;
    }
};

// A reconfiguration that the hub has carried out.
struct Reconfiguration {
    std::uint16_t port = 0;
    std::string net_ip;
    std::optional<std::string> rcon_ip;  // older hubs report none
};

// What the master does after a hub action has succeeded.
struct FollowUp {
    std::chrono::seconds fetch_timeout;
    std::string_view timeout_message;
    std::string_view failure_message;
    std::function<void(const sync::HubResponse&)> on_success;
};

Response action_accepted(const std::string& action_id) {
    return json({{"action_id", action_id}}, 202);
}

Response enqueue_with_follow_up(const Call& call, const HubClient& client, sync::HubAction action,
                                const FollowUp& follow_up) {
    sync::Master& master = require_master_for_hubs(call);
    std::shared_ptr ticket = master.track_hub_action(client.hub_id, std::move(action));
    const std::string action_id = ticket->id();
    auto watch = [=, &master](const std::stop_token& stop) {
        const auto result = master.finish_hub_action(*ticket, follow_up.fetch_timeout, stop);
        if (result && result->ok) {
            follow_up.on_success(*result);
        } else if (result) {
            log::warn(follow_up.failure_message, {{"action_id", action_id},
                                                  {"hub_id", client.hub_id},
                                                  {"slug", client.slug},
                                                  {"msg", result->message}});
        } else if (!stop.stop_requested()) {
            log::warn(follow_up.timeout_message,
                      {{"action_id", action_id}, {"hub_id", client.hub_id}, {"slug", client.slug}});
        }
    };
    call.app.background_tasks.start("hub-follow-up", std::move(watch));
    return action_accepted(action_id);
}

Response install_client(const Call& call) {
    const auto id = call.id();
    auto action = call.body<sync::hub_action::InstallClient>();
    const std::string slug = action.slug;
    const auto action_id = require_master_for_hubs(call).enqueue_hub_action(id, std::move(action));
    if (action_id.empty()) {
        throw Failure(
            409, "A server is already being installed as '{}'. Repeat this when it is finished.",
            slug);
    }
    return action_accepted(action_id);
}

void delete_client_rows(Storage& storage, const HubClient& client) try {
    for (const GameServer& server : storage.get_servers()) {
        if (!client.owns(server)) continue;
        try {
            storage.delete_server(server.id);
            log::info("Deleted game_servers row after uninstall",
                      {{"server_id", server.id}, {"hub_id", client.hub_id}, {"slug", client.slug}});
        } catch (const StorageError& error) {
            log::warn("Failed to delete game_servers row after uninstall",
                      {{"server_id", server.id}, {"error", error.what()}});
        }
    }
} catch (const StorageError& error) {
    log::warn("get_servers failed during uninstall cleanup", {{"error", error.what()}});
}

Response uninstall_client(const Call& call) {
    const HubClient client{call.id(), call.path.text("slug")};
    const auto query = call.query<UninstallClientQuery>();
    sync::hub_action::UninstallClient action{client.slug, query.remove_data};
    if (query.server_id) {
        const auto used = record_in_use(require_master_for_hubs(call), client.hub_id, client.slug);
        const auto server = call.storage().get_server(*query.server_id);
        if (!server || !client.owns(*server)) throw Failure(404, "Server not found");
        if (!used || used->id != server->id) {
            call.storage().delete_server(server->id);
            log::info("Server removed from master", {{"server_id", server->id}});
            return removal_response(used ? RemovalWarning() : unknown_use_warning(*server));
        }
        action.cert_fingerprint = server->cert_fingerprint;
    }
    return enqueue_with_follow_up(
        call, client, std::move(action),
        {.fetch_timeout = 900s,
         .timeout_message = "Uninstall watcher timed out waiting for hub response",
         .failure_message = "Hub reported uninstall failure — skipping DB cleanup",
         .on_success = [&storage = call.storage(), client](const sync::HubResponse&) {
             delete_client_rows(storage, client);
         }});
}

Response client_action(const Call& call) {
    const auto id = call.id();
    const std::string slug = call.path.text("slug");
    const std::string word = call.body<ClientActionBody>().action;
    require_master_for_hubs(call);
    if (word == "start") return enqueue_action(call, id, sync::hub_action::StartClient{slug});
    if (word == "stop") return enqueue_action(call, id, sync::hub_action::StopClient{slug});
    if (word == "restart") return enqueue_action(call, id, sync::hub_action::RestartClient{slug});
    throw Failure(400, "unknown action: {}", word);
}

Response install_hub_game_server(const Call& call) {
    const auto id = call.id();
    return enqueue_action(call, id, call.body<sync::hub_action::InstallGameServer>());
}

// The stored configuration with the new port and address; nullopt when there is no readable one.
std::optional<sync::ServerConfigPayload> reconfigured(const GameServer& server,
                                                      const Reconfiguration& change) {
    auto config = sync::readable_config(server);
    if (!config) return std::nullopt;
    if (!host::is_unspecified_address(change.net_ip)) config->address = trim(change.net_ip);
    if (change.rcon_ip) config->rcon_ip = change.rcon_ip;
    if (config->rcon_port == config->port) config->rcon_port = change.port;
    config->port = change.port;
    return config;
}

void store_reconfiguration(sync::Master& master, Storage::Id server_id, const HubClient& client,
                           const Reconfiguration& change) try {
    bool has_config = false;
    sync::change_server_config(master.storage, &master, server_id, [&](GameServer& server) {
        auto config = reconfigured(server, change);
        has_config = config.has_value();
        if (config) {
            server.address = config->address;
            server.port = config->port;
        }
        return config;
    });
    if (!has_config) {
        log::warn("Reconfigure: servers row has no config_json — skipping DB propagation",
                  {{"server_id", server_id}, {"hub_id", client.hub_id}, {"slug", client.slug}});
        return;
    }
    log::info("Propagated reconfigure to servers row", {{"server_id", server_id},
                                                        {"hub_id", client.hub_id},
                                                        {"slug", client.slug},
                                                        {"new_port", change.port}});
} catch (const Error& error) {
    log::warn("persist_server_config failed during reconfigure propagation",
              {{"server_id", server_id}, {"error", error.what()}});
}

void propagate_reconfigure_to_db(sync::Master& master, const HubClient& client,
                                 const Reconfiguration& change) try {
    if (const auto server = record_in_use(master, client.hub_id, client.slug)) {
        return store_reconfiguration(master, server->id, client, change);
    }
    log::warn("No servers row matched reconfigure",
              {{"hub_id", client.hub_id}, {"slug", client.slug}});
} catch (const StorageError& error) {
    log::warn("get_servers failed during reconfigure propagation", {{"error", error.what()}});
}

void validate_reconfiguration(const ReconfigureGameServerBody& body) {
    if (body.port == 0) throw Failure(400, "port must be > 0");
    or_fail(400, "invalid extra_args: ", [&] { host::validate_extra_args(body.extra_args); });
    or_fail(400, "", [&] { host::validate_net_ip(body.net_ip); });
}

Response reconfigure_game_server(const Call& call) {
    const HubClient client{call.id(), call.path.text("slug")};
    const auto body = call.body<ReconfigureGameServerBody>();
    sync::Master& master = require_master_for_hubs(call);
    validate_reconfiguration(body);
    return enqueue_with_follow_up(
        call, client,
        sync::hub_action::ReconfigureGameServer{client.slug, body.port, body.net_ip,
                                                body.extra_args},
        {.fetch_timeout = 300s,
         .timeout_message = "Reconfigure watcher timed out waiting for hub response",
         .failure_message = "Hub reported reconfigure failure — skipping DB propagation",
         .on_success = [&master, client, body](const sync::HubResponse& result) {
             const auto rcon_ip = text_at(result.data.value_or(Json()), "rcon_ip");
             propagate_reconfigure_to_db(master, client, {body.port, body.net_ip, rcon_ip});
         }});
}

}  // namespace

RouteTable hub_client_routes() {
    using enum Guard;
    static constexpr Route routes[] = {
        {"POST", "/hubs/:id/clients", AdminOnly, install_client,
         "Install a bot on a hub, optionally with a game server"},
        {"DELETE", "/hubs/:id/clients/:slug", AdminOnly, uninstall_client,
         "Remove a bot and its game server from a hub"},
        {"POST", "/hubs/:id/clients/:slug/action", AdminOnly, client_action,
         "Start, stop or restart a bot on a hub"},
        {"POST", "/hubs/:id/clients/:slug/reconfigure-game-server", AdminOnly,
         reconfigure_game_server, "Change a game server's port, bind address and arguments"},
        {"POST", "/hubs/:id/game-server", AdminOnly, install_hub_game_server,
         "Install a game server on a hub"},
    };
    return routes;
}

}  // namespace qv::web
