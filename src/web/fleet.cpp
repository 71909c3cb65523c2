#include "web/fleet.h"

#include <fmt/ranges.h>

#include <algorithm>
#include <utility>

#include "base/log.h"
#include "base/text.h"
#include "update/manifest.h"
#include "web/store_reads.h"

namespace qv::web {
namespace {

struct SetUpdateChannelRequest {
    std::string channel;

    QV_RECORD(SetUpdateChannelRequest,
              QV_FIELD(channel));
};

struct SetUpdateIntervalRequest {
    std::uint64_t interval_secs = 0;

    QV_RECORD(SetUpdateIntervalRequest,
              QV_FIELD(interval_secs));
};

struct SetUpdateEnabledRequest {
    bool enabled = false;

    QV_RECORD(SetUpdateEnabledRequest,
              QV_FIELD(enabled));
};

}  // namespace

sync::Master& require_master_for_servers(const Call& call) {
    if (call.master() == nullptr) throw CommandFailure(503, "Not running in master mode");
    return *call.master();
}

sync::Master& require_master_for_hubs(const Call& call) {
    if (!call.master()) throw Failure(503, "Hub orchestration is only available in master mode");
    return *call.master();
}

Response enqueue_action(const Call& call, Storage::Id hub_id, sync::HubAction action) {
    try {
        const auto permit = hub_wait_permit(call, hub_id);
        return json(require_master_for_hubs(call).send_action_to_hub(
            hub_id, std::move(action), std::chrono::seconds(60), call.request.stop));
    } catch (const sync::NoAnswer& error) {
        log::warn("Hub action failed", {{"hub_id", hub_id}, {"error", error.what()}});
        throw Failure(504, error.what());
    }
}

std::optional<GameServer> find_server(const Call& call, Storage::Id id) {
    return or_empty(call, [&](Storage& store) { return store.get_server(id); });
}

bool seen_recently(std::optional<Time> last_seen) {
    return last_seen && *last_seen > now() - std::chrono::seconds(60);
}

std::string read_update_channel(const Call& call) {
    const std::string channel(trim(call.body<SetUpdateChannelRequest>().channel));
    if (std::ranges::find(update_channels, channel) == update_channels.end()) {
        throw CommandFailure(400, "Invalid channel '{}' — expected one of: {}", channel,
                             fmt::join(update_channels, ", "));
    }
    return channel;
}

std::int64_t read_update_interval(const Call& call) {
    constexpr std::uint64_t shortest = 60;
    constexpr std::uint64_t longest = 7 * 24 * 3600;
    const std::uint64_t seconds = call.body<SetUpdateIntervalRequest>().interval_secs;
    if (seconds < shortest || seconds > longest) {
        throw CommandFailure(400, "Invalid interval {}s — must be between {} and {} seconds.",
                             seconds, shortest, longest);
    }
    return static_cast<std::int64_t>(seconds);
}

bool read_update_enabled(const Call& call) {
    return call.body<SetUpdateEnabledRequest>().enabled;
}

Json latest_build(const Call& call, std::string_view channel) try {
    const auto permit = wait_permit(call, {WaitLimiter::PeerKind::UpdateServer, 0});
    // No build has an empty hash, so every published one counts as an update.
    const auto offer =
        update::check_for_update(call.app.config.update.url, channel, "", call.request.stop);
    if (!offer) return {{"ok", true}, {"up_to_date", true}};
    return {{"ok", true},
            {"version", offer->manifest.version},
            {"build_hash", offer->manifest.build_hash},
            {"git_commit", offer->manifest.git_commit},
            {"released_at", offer->manifest.released_at},
            {"download_size", offer->target.size}};
} catch (const Error& error) {
    return {{"ok", false}, {"error", fmt::format("Manifest check failed: {}", error.what())}};
}

Json reported_version(const std::optional<sync::ClientVersionInfo>& report) {
    if (!report) return nullptr;
    return {{"build_hash", or_null(report->build_hash)},
            {"reported_at", rfc3339_offset(report->reported_at)},
            {"version", or_null(report->version)}};
}

sync::ClientResponse ManagedBot::ask(sync::ClientRequest request,
                                     std::chrono::seconds timeout) const try {
    const auto permit = bot_wait_permit(call_, id_);
    return require_master_for_servers(call_).send_request_to_server(id_, std::move(request),
                                                                    timeout, call_.request.stop);
} catch (const sync::NoAnswer& error) {
    throw CommandFailure(504, error.what());
}

Response ManagedBot::relay(sync::ClientRequest request, std::chrono::seconds timeout) const {
    return json(record::to_value(ask(std::move(request), timeout)));
}

void ManagedBot::send(sync::RemoteAction action) const try {
    const WaitLimiter::Permit permit(call_.app.waits, {WaitLimiter::PeerKind::Bot, id_},
                                     WaitLimiter::for_commands);
    switch (require_master_for_servers(call_).send_to_server(id_, std::move(action))) {
        case sync::SendResult::Sent:
            return;
        case sync::SendResult::NotConnected:
            throw CommandFailure(404, "Server {} is not connected", id_);
        case sync::SendResult::Failed:
            log::warn(
                "Failed to send command to server",
                {{"server_id", id_}, {"error", "the connection is closed or its queue is full"}});
            throw CommandFailure(500, "Failed to send command");
    }
} catch (const sync::NoAnswer& error) {
    throw CommandFailure(504, error.what());
}

}  // namespace qv::web
