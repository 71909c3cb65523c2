#include "sync/master/handlers.h"
#include "sync/master/pushes.h"
#include "sync/protocol/hub_heartbeat.h"

namespace qv::sync::internal {
namespace {

struct HubHeartbeatHead {
    std::int64_t hub_id = 0;

    QV_RECORD(HubHeartbeatHead, QV_FIELD(hub_id));
};

struct HubResponseHead {
    std::string action_id;

    QV_RECORD(HubResponseHead, QV_FIELD(action_id));
};

void mark_online(Hub& hub, const std::string& version, const std::string& build_hash) {
    hub.status = "online";
    hub.last_seen = now();
    hub.hub_version = version;
    hub.build_hash = build_hash;
}

// Finds or creates the row of the certificate and marks it online.
Storage::Id register_hub(const Call& call, const HubRegisterRequest& request) {
    Storage& storage = call.storage();
    std::lock_guard lock(call.registration_mutex);
    // A hub may mint certificates, so a bot must not be able to become one.
    if (storage.get_server_by_fingerprint(request.cert_fingerprint)) {
        forbid(request.cert_fingerprint, "a bot's certificate cannot register as a hub");
    }
    std::optional<Hub> known;
    fail_on_store_error("Failed to look up hub by fingerprint",
                        [&] { known = storage.get_hub_by_fingerprint(request.cert_fingerprint); });

    const auto apply = [&](Hub& hub) {
        hub.name = request.hub_name;
        if (!known || is_known_address(request.address)) hub.address = request.address;
        hub.cert_fingerprint = request.cert_fingerprint;
        mark_online(hub, request.version, request.build_hash);
    };
    if (known) {
        fail_on_store_error("Failed to update hub", [&] { storage.change_hub(known->id, apply); });
        return known->id;
    }
    Hub hub;
    apply(hub);
    fail_on_store_error("Failed to save new hub", [&] { hub.id = storage.save_hub(hub); });
    return hub.id;
}

template <std::unsigned_integral N>
N storable(N number) {
    return static_cast<N>(clamp_to_signed(number));
}

void store_host_info(Storage& storage, Storage::Id hub_id, const HostInfoPayload& host,
                     std::string_view failure_message) try {
    storage.upsert_host_info({.hub_id = hub_id,
                              .hostname = host.hostname,
                              .os = host.os,
                              .kernel = host.kernel,
                              .cpu_model = host.cpu_model,
                              .cpu_cores = storable(host.cpu_cores),
                              .total_ram_bytes = storable(host.total_ram_bytes),
                              .disk_total_bytes = storable(host.disk_total_bytes),
                              .public_ip = host.public_ip,
                              .external_ip = host.external_ip,
                              .urt_installs_json = host.urt_installs_json.value_or("")});
} catch (const StorageError& error) {
    log::warn(failure_message, {{"hub_id", hub_id}, {"error", error.what()}});
}

void store_metrics(Storage& storage, Storage::Id hub_id, const HostMetricSample& sample) try {
    storage.record_host_metric({.hub_id = hub_id,
                                .cpu_pct = sample.cpu_pct,
                                .mem_pct = sample.mem_pct,
                                .disk_pct = sample.disk_pct,
                                .load1 = sample.load1,
                                .load5 = sample.load5,
                                .load15 = sample.load15,
                                .uptime_s = storable(sample.uptime_s)});
} catch (const StorageError& error) {
    log::debug("Failed to record hub metric (non-fatal)",
               {{"hub_id", hub_id}, {"error", error.what()}});
}

void record_result(Master& master, const HubResponse& result) {
    master.hub_action_logs.set_result(result);
    if (!master.hub_actions.answer(result.action_id, result)) {
        log::debug("Hub response recorded (no pending oneshot)", {{"action_id", result.action_id}});
    }
}

// A hub answers all that it has fetched before it asks for more, unless it was interrupted or the
// actions did not reach it.
void fail_unanswered_actions(Master& master, Storage::Id hub_id) {
    const auto fetched = master.fetched_hub_actions.get(hub_id);
    for (const std::string& id : fetched.value_or(std::vector<std::string>())) {
        const auto log = master.hub_action_logs.find(id);
        if (log && log->result) continue;
        record_result(master, {id, false, "The hub was interrupted. Repeat the action."});
    }
}

std::vector<PendingHubActionItem> take_pending_hub_actions(Master& master, Storage::Id hub_id) {
    fail_unanswered_actions(master, hub_id);
    std::vector<PendingHubActionItem> items;
    std::vector<std::string> ids;
    for (auto& [action_id, action] : master.hub_actions.take(hub_id)) {
        ids.push_back(action_id);
        items.push_back({std::move(action_id), std::move(action)});
    }
    master.fetched_hub_actions.set(hub_id, std::move(ids));
    return items;
}

// Throws Forbidden when the action is known and was queued for another hub.
void authorize_action(const Call& call, const std::string& action_id) {
    auto hub_id = call.master.hub_action_logs.hub_of(action_id);
    if (!hub_id) hub_id = call.master.hub_actions.recipient_of(action_id);
    if (hub_id) call.authorize_hub(*hub_id);
}

}  // namespace

Response handle_hub_register(const Call& call) {
    const auto request = call.body<HubRegisterRequest>();
    call.require_own_fingerprint(request.cert_fingerprint);
    log::info("Hub registering", {{"name", request.hub_name}, {"address", request.address}});
    const Storage::Id id = register_hub(call, request);
    store_host_info(call.storage(), id, request.host_info,
                    "Failed to persist hub host info on register");
    call.master.hub_versions.set(id, {request.version, request.build_hash});
    log::info("Hub registered", {{"hub_id", id}});
    return json(HubRegisterResponse{id});
}

Response handle_hub_heartbeat(const Call& call) {
    const Storage::Id id = call.body_head<HubHeartbeatHead>().hub_id;
    const auto hub = absent_on_store_error([&] { return call.authorize_hub(id); });
    if (!hub) return empty(404);
    const auto request = call.body<HubHeartbeatRequest>();

    Storage& storage = call.storage();
    try {
        storage.change_hub(
            hub->id, [&](Hub& row) { mark_online(row, request.version, request.build_hash); });
    } catch (const StorageError& error) {
        log::warn("Failed to update hub", {{"hub_id", hub->id}, {"error", error.what()}});
    }
    call.master.hub_versions.set(hub->id, {request.version, request.build_hash});
    call.master.hub_clients.set(hub->id, request.clients);
    if (request.host_info) {
        store_host_info(storage, hub->id, *request.host_info, "Failed to upsert hub host info");
    }
    store_metrics(storage, hub->id, request.metrics);

    return json(
        HubHeartbeatResponse{.pending_actions = take_pending_hub_actions(call.master, hub->id),
                             .update_channel = hub->update_channel,
                             .update_interval = non_negative(hub->update_interval),
                             .update_enabled = hub->update_enabled});
}

Response handle_poll_hub_actions(const Call& call) {
    const Storage::Id id = call.path.integer("hub_id");
    call.authorize_hub(id);
    return json(take_pending_hub_actions(call.master, id));
}

Response handle_hub_response(const Call& call) {
    authorize_action(call, call.body_head<HubResponseHead>().action_id);
    record_result(call.master, call.body<HubResponse>());
    return empty();
}

Response handle_hub_progress(const Call& call) {
    const auto event = call.body<HubProgressEvent>();
    authorize_action(call, event.action_id);
    if (is_oversized({event.step, event.message})) {
        log::warn("Skipping progress event: text too long", {{"action_id", event.action_id}});
        return empty();
    }
    if (call.master.hub_action_logs.add_progress(event)) return empty();
    log::warn("Progress event for unknown action", {{"action_id", event.action_id}});
    return empty(404);
}

}  // namespace qv::sync::internal
