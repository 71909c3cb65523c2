#include <utility>

#include "model/player_groups.h"
#include "sync/master/handlers.h"
#include "sync/master/pushes.h"
#include "sync/protocol/message.h"

namespace qv::sync::internal {
namespace {

struct BatchHead {
    std::int64_t server_id = 0;

    QV_RECORD(BatchHead, QV_FIELD(server_id));
};

struct SubmissionHead {
    std::string request_id;

    QV_RECORD(SubmissionHead, QV_FIELD(request_id));
};

// Finds or creates the row of the certificate and marks it online.
GameServer register_server(const Call& call, const RegisterRequest& request) {
    Storage& storage = call.storage();
    std::lock_guard lock(call.registration_mutex);
    std::optional<GameServer> known;
    fail_on_store_error("Failed to look up server by fingerprint", [&] {
        known = storage.get_server_by_fingerprint(request.cert_fingerprint);
    });

    GameServer registered;
    const auto apply = [&](GameServer& server) {
        server.name = request.server_name;
        if (!known || is_known_address(request.address)) server.address = request.address;
        if (request.port != 0) server.port = request.port;
        server.status = "online";
        server.last_seen = now();
        server.cert_fingerprint = request.cert_fingerprint;
        registered = server;
    };
    if (known) {
        fail_on_store_error("Failed to update server", [&] {
            if (storage.change_server(known->id, apply)) return;
            throw StorageError(StorageError::Kind::NotFound, "");
        });
    } else {
        apply(registered);
        fail_on_store_error("Failed to save new server",
                            [&] { registered.id = storage.save_server(registered); });
    }
    return registered;
}

// A store error fails the heartbeat: an empty list would end all rights.
std::vector<EffectivePermission> effective_permissions(Storage& storage, Storage::Id server_id) {
    std::vector<EffectivePermission> permissions;
    fail_on_store_error("Failed to read effective permissions", [&] {
        for (EffectiveUser& user : storage.get_effective_users(server_id)) {
            if (user.group_bits == 0) continue;
            permissions.push_back({std::move(user.client_guid), user.group_bits});
        }
    });
    return permissions;
}

// Returns whether a configuration was pending.
bool clear_pending_config(Master& master, Storage::Id server_id) {
    return master.pending_configs.change([&](auto& ids) { return ids.erase(server_id) > 0; });
}

}  // namespace

Response handle_register(const Call& call) {
    const auto request = call.body<RegisterRequest>();
    call.require_own_fingerprint(request.cert_fingerprint);
    log::info(
        "Client bot registering",
        {{"name", request.server_name}, {"address", request.address}, {"port", request.port}});
    const GameServer server = register_server(call, request);
    log::info("Client bot registered", {{"server_id", server.id}});
    if (call.options.on_bot_registered) call.options.on_bot_registered(server.id);
    RegisterResponse response{server.id, server.config_version};
    if (clear_pending_config(call.master, server.id)) response.config_pending = true;
    return json(response);
}

Response handle_heartbeat(const Call& call) {
    const auto request = call.body<HeartbeatRequest>();
    const auto server = call.authorize_server(request.server_id);
    try {
        store_server_status(call.storage(), request);
    } catch (const StorageError& error) {
        log::error("Failed to update server status",
                   {{"error", error.what()}, {"server_id", request.server_id}});
        return empty(500);
    }
    if (server && (request.version || request.build_hash)) {
        call.master.client_versions.set(request.server_id, {request.version, request.build_hash});
    }

    HeartbeatResponse response;
    response.effective_permissions = effective_permissions(call.storage(), request.server_id);
    if (server) {
        response.config_version = server->config_version;
        response.update_channel = server->update_channel;
        response.update_interval = non_negative(server->update_interval);
        response.update_enabled = server->update_enabled;
    }
    return json(response);
}

Response handle_get_config(const Call& call) {
    const Storage::Id id = call.path.integer("server_id");
    const auto server = absent_on_store_error([&] { return call.authorize_server(id); });
    if (!server) return empty(404);
    clear_pending_config(call.master, id);
    return json(ConfigSync{id, server->config_json.value_or(""), server->config_version});
}

Response handle_put_config(const Call& call) {
    const Storage::Id id = call.path.integer("server_id");
    const auto config = call.body<ConfigSync>();
    if (!absent_on_store_error([&] { return call.authorize_server(id); })) return empty(404);

    bool exists = false;
    fail_on_store_error("Failed to save server config", [&] {
        exists = call.storage().change_server(id, [&](GameServer& server) {
            server.config_json = config.config_json;
            server.config_version = config.config_version;
        });
    });
    if (!exists) return empty(404);
    call.master.connections.send(id, message::ConfigUpdate{config});
    return empty();
}

// Bots keep their bans in their own stores, so the master has none to hand out.
Response handle_get_global_bans(const Call&) {
    return json(std::vector<PenaltySync>());
}

Response handle_poll_requests(const Call& call) {
    const Storage::Id id = call.path.integer("server_id");
    call.authorize_server(id);
    PendingRequestsResponse response;
    for (auto& [request_id, request] : call.master.bot_requests.take(id)) {
        response.requests.push_back({std::move(request_id), std::move(request)});
    }
    return json(response);
}

Response handle_client_response(const Call& call) {
    const std::string request_id = call.body_head<SubmissionHead>().request_id;
    auto& requests = call.master.bot_requests;
    if (const auto server_id = requests.recipient_of(request_id)) {
        call.authorize_server(*server_id);
        if (requests.answer(request_id, call.body<ClientResponseSubmission>().response))
            return empty();
    }
    log::warn("Response for unknown or expired request", {{"request_id", request_id}});
    return empty(404);
}

Response handle_events(const Call& call) {
    call.authorize_server(call.body_head<BatchHead>().server_id);
    const auto batch = call.body<EventBatch>();
    log::info("Received event batch",
              {{"server_id", batch.server_id}, {"count", batch.events.size()}});
    // A bot queues a batch that is answered with 500 and sends it again.
    return store_chat_events(call.storage(), batch.server_id, batch.events) ? empty() : empty(500);
}

Response handle_penalty_sync(const Call& call) {
    const auto penalty = call.body<PenaltySync>();
    if (!call.authorize_server(penalty.server_id)) return empty();
    log::info("Received penalty sync",
              {{"server_id", penalty.server_id},
               {"penalty_type", penalty.penalty_type},
               {"client", penalty.client_name},
               {"scope", penalty.scope == PenaltyScope::Global ? "Global" : "Local"}});
    forward_penalty(call.master.connections, penalty.server_id, penalty);
    try {
        persist_penalty(call.storage(), penalty);
    } catch (const StorageError& error) {
        log::warn("Failed to persist penalty on master", {{"error", error.what()}});
    }
    return empty();
}

Response handle_player_sync(const Call& call) {
    // A later server could get the id of one that does not exist, and with it these players.
    if (!call.authorize_server(call.body_head<BatchHead>().server_id)) return empty();
    const auto batch = call.body<PlayerSyncBatch>();
    log::info("Received player sync",
              {{"server_id", batch.server_id}, {"count", batch.players.size()}});
    store_players(call.storage(), batch);
    return empty();
}

}  // namespace qv::sync::internal
