#include <algorithm>
#include <chrono>
#include <cstdint>
#include <optional>
#include <string>

#include "base/log.h"
#include "model/fleet.h"
#include "web/fleet.h"
#include "web/removal.h"
#include "web/route.h"
#include "web/store_reads.h"

// The hubs of a master: their hosts, versions and update settings.
namespace qv::web {
namespace {

using namespace std::chrono_literals;

struct MetricsQuery {
    std::optional<std::string> range;

    QV_RECORD(MetricsQuery,
              QV_FIELD(range));
};

struct SuggestPortQuery {
    std::uint16_t requested = 27960;

    QV_RECORD(SuggestPortQuery,
              QV_FIELD(requested).defaulted());
};

// nullopt also after a store error.
std::optional<Hub> find_hub(const Call& call, Storage::Id id) {
    return or_empty(call, [&](Storage& storage) { return storage.get_hub(id); });
}

// For an unknown hub, a row with the master's own update settings.
Hub hub_or_defaults(const Call& call, Storage::Id id) {
    const UpdateSection& own = call.app.config.update;
    Hub defaults;
    defaults.update_channel = own.channel;
    defaults.update_interval = own.check_interval;
    defaults.update_enabled = own.enabled;
    return find_hub(call, id).value_or(defaults);
}

Response list_hubs(const Call& call) {
    return json(record::to_value(require_master_for_hubs(call).storage.get_hubs()));
}

Response get_hub(const Call& call) {
    const auto id = call.id();
    const auto installed = require_master_for_hubs(call).hub_clients.get(id);
    const Hub hub = or_404(find_hub(call, id), "Not found");
    const auto host_info = [&](Storage& storage) { return storage.get_host_info(id); };
    const auto clients = [&](Storage& storage) { return storage.list_clients_for_hub(id); };
    return json({{"hub", record::to_value(hub)},
                 {"host_info", value_or_empty(call, host_info)},
                 {"clients", value_or_empty(call, clients)},
                 {"installed_bots", installed ? Json(installed->size()) : Json()}});
}

std::chrono::hours metrics_window(const std::optional<std::string>& range) {
    if (range == "6h") return 6h;
    if (range == "24h") return 24h;
    if (range == "7d") return 7 * 24h;
    return 1h;
}

Response get_hub_metrics(const Call& call) {
    const auto id = call.id();
    const auto query = call.query<MetricsQuery>();
    const Time since = now() - metrics_window(query.range);
    return json_body(
        record::to_json(require_master_for_hubs(call).storage.get_host_metrics(id, since)));
}

Response suggest_port(const Call& call) {
    const auto id = call.id();
    const auto query = call.query<SuggestPortQuery>();
    return enqueue_action(call, id, sync::hub_action::SuggestPort{query.requested});
}

Response get_hub_version(const Call& call) {
    const auto id = call.id();
    const auto cached = require_master_for_hubs(call).hub_versions.get(id);
    const Hub hub = hub_or_defaults(call, id);
    return json({{"hub_id", id},
                 {"cached", reported_version(cached)},
                 {"db_build_hash", or_null(hub.build_hash)},
                 {"channel", hub.update_channel},
                 {"update_interval", hub.update_interval},
                 {"update_enabled", hub.update_enabled},
                 {"latest", latest_build(call, hub.update_channel)},
                 {"master_update_url", call.app.config.update.url}});
}

// The hub routes check the mode before the value, and report an invalid one as {"error": …}.
template <class T>
T read_hub_setting(const Call& call, T (*read)(const Call&)) try {
    T value = read(call);
    require_master_for_hubs(call);
    return value;
} catch (const CommandFailure& invalid) {
    require_master_for_hubs(call);
    throw Failure(invalid.status, invalid.what());
}

Response set_hub_update_channel(const Call& call) {
    const auto id = call.id();
    const std::string channel = read_hub_setting(call, read_update_channel);
    call.storage().set_hub_update_channel(id, channel);
    // Its bots run the same executable and would replace it from their own channel.
    for (const GameServer& bot : call.storage().list_clients_for_hub(id)) {
        call.storage().set_server_update_channel(bot.id, channel);
    }
    return json({{"ok", true}, {"message", "Channel set to " + channel}, {"channel", channel}});
}

Response set_hub_update_interval(const Call& call) {
    const auto id = call.id();
    const std::int64_t seconds = read_hub_setting(call, read_update_interval);
    call.storage().set_hub_update_interval(id, seconds);
    return json({{"ok", true},
                 {"message",
                  fmt::format("Update interval set to {}s. Applied on next heartbeat.", seconds)},
                 {"interval_secs", seconds}});
}

Response set_hub_update_enabled(const Call& call) {
    const auto id = call.id();
    const bool enabled = read_hub_setting(call, read_update_enabled);
    call.storage().set_hub_update_enabled(id, enabled);
    for (const GameServer& bot : call.storage().list_clients_for_hub(id)) {
        call.storage().set_server_update_enabled(bot.id, enabled);
    }
    return json({{"ok", true},
                 {"message", fmt::format("Auto-update {}. Applied on next heartbeat.",
                                         enabled ? "enabled" : "disabled")},
                 {"enabled", enabled}});
}

Response force_hub_update(const Call& call) {
    const auto id = call.id();
    require_master_for_hubs(call);
    return enqueue_action(call, id,
                          sync::hub_action::ForceUpdate{call.app.config.update.url,
                                                        hub_or_defaults(call, id).update_channel});
}

Response restart_hub(const Call& call) {
    return enqueue_action(call, call.id(), sync::hub_action::Restart{});
}

// A hub fetches actions only with a heartbeat, which can be more than 30 s away. While the hub
// seems alive, the wait for the result is therefore extended, up to 90 s in total.
std::optional<sync::HubResponse> order_self_uninstall(const Call& call, Storage::Id id) {
    using Clock = std::chrono::steady_clock;
    const auto permit = hub_wait_permit(call, id);
    sync::Master::HubTicket ticket(
        require_master_for_hubs(call).hub_actions, id,
        sync::hub_action::SelfUninstall{true, call.app.config.update.url});
    const auto hub = find_hub(call, id);
    const bool is_alive = hub && hub->last_seen && now() - *hub->last_seen <= 120s;

    const auto limit = Clock::now() + 90s;
    auto deadline = Clock::now() + 30s;
    while (Clock::now() < deadline && !call.request.stop.stop_requested()) {
        if (auto result = ticket.wait(1s, call.request.stop)) return result;
        if (is_alive && ticket.is_queued()) deadline = std::min(limit, Clock::now() + 30s);
    }
    return std::nullopt;
}

Response delete_hub(const Call& call) {
    const auto id = call.id();
    const auto result = order_self_uninstall(call, id);
    if (result && result->message.starts_with(sync::hub_action::SelfUninstall::refused)) {
        throw Failure(409,
                      "{}. Run \"sudo uninstall-qv.sh quorvane-hub --remove-gameserver\" on its "
                      "host, then remove it here again.",
                      result->message);
    }
    if (result) {
        log::info("Hub self-uninstall acknowledged",
                  {{"hub_id", id}, {"resp", record::to_json(*result)}});
    } else if (call.request.stop.stop_requested()) {
        // The order has been withdrawn; without its row the hub could not be given it again.
        throw Failure(503, "The master is shutting down");
    } else {
        log::warn("Hub self-uninstall not acknowledged; deleting row anyway",
                  {{"hub_id", id}, {"error", "Hub action timed out"}});
    }
    const auto hub = find_hub(call, id);
    call.storage().delete_hub(id);
    return removal_response(hub ? hub_removal_warning(*hub, result) : std::nullopt);
}

Response get_action_progress(const Call& call) {
    const auto id = call.id();
    const std::string action_id = call.path.text("action_id");
    const auto progress = require_master_for_hubs(call).hub_action_logs.find(action_id);
    if (!progress || progress->hub_id != id) throw Failure(404, "Unknown or expired action");
    return json({{"action_id", action_id},
                 {"hub_id", id},
                 {"action_kind", progress->action_kind},
                 {"created_at", record::to_value(progress->created_at)},
                 {"events", record::to_value(progress->events)},
                 {"result", record::to_value(progress->result)},
                 {"done", progress->result.has_value()}});
}

}  // namespace

RouteTable hub_routes() {
    using enum Guard;
    static constexpr Route routes[] = {
        {"GET", "/hubs", AdminOnly, list_hubs, "The registered hubs"},
        {"GET", "/hubs/:id", AdminOnly, get_hub, "One hub with its host and its bots"},
        {"DELETE", "/hubs/:id", AdminOnly, delete_hub,
         "Remove a hub, its bots and their game servers from the host, and delete its record"},
        {"GET", "/hubs/:id/metrics", AdminOnly, get_hub_metrics,
         "The load samples of a hub's host"},
        {"GET", "/hubs/:id/suggest-port", AdminOnly, suggest_port,
         "Ask a hub for a free game port"},
        {"GET", "/hubs/:id/version", AdminOnly, get_hub_version,
         "A hub's build and the latest build on its channel"},
        {"PUT", "/hubs/:id/update-channel", AdminOnly, set_hub_update_channel,
         "Set a hub's release channel"},
        {"PUT", "/hubs/:id/update-interval", AdminOnly, set_hub_update_interval,
         "Set how often a hub checks for updates"},
        {"PUT", "/hubs/:id/update-enabled", AdminOnly, set_hub_update_enabled,
         "Switch a hub's automatic updates on or off"},
        {"POST", "/hubs/:id/force-update", AdminOnly, force_hub_update, "Update a hub now"},
        {"POST", "/hubs/:id/restart", AdminOnly, restart_hub, "Restart a hub"},
        {"GET", "/hubs/:id/actions/:action_id", AdminOnly, get_action_progress,
         "The progress and result of a hub action"},
    };
    return routes;
}

}  // namespace qv::web
