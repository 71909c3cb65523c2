#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "model/fleet.h"
#include "sync/master/master.h"
#include "web/call.h"

// What the routes of managed servers and of hubs have in common.
namespace qv::web {

// Throws CommandFailure 503 outside master mode.
sync::Master& require_master_for_servers(const Call& call);

// The same for the hub routes, which answer with a Failure.
sync::Master& require_master_for_hubs(const Call& call);

// Queues the action for the hub, which need not exist, waits up to 60 s and answers with its
// result, even a failed one. Throws Failure: 503 outside master mode, 504 when no result arrives.
Response enqueue_action(const Call& call, Storage::Id hub_id, sync::HubAction action);

// The stored server. A store error is logged and counts as no such server.
std::optional<GameServer> find_server(const Call& call, Storage::Id id);

// Whether a bot or hub was heard from within the last minute.
bool seen_recently(std::optional<Time> last_seen);

// Read the body of a route that changes an update setting. A channel (trimmed) that is not a
// release channel, or an interval outside one minute to seven days, throws CommandFailure 400.
std::string read_update_channel(const Call& call);
std::int64_t read_update_interval(const Call& call);
bool read_update_enabled(const Call& call);

// The newest build on that channel of the master's update server, or {"ok": false, "error": …}.
Json latest_build(const Call& call, std::string_view channel);

// The latest reported version as {"build_hash", "reported_at", "version"}, or null.
Json reported_version(const std::optional<sync::ClientVersionInfo>& report);

// The bot of the server that the path's ":id" names. The server need not exist. Every operation
// throws CommandFailure, with 503 outside master mode.
//
//     return ManagedBot(call).relay(sync::request::GetMapcycle{}, 15s);
class ManagedBot {
public:
    explicit ManagedBot(const Call& call) : call_(call), id_(call.id()) {}

    Storage::Id id() const { return id_; }

    // Waits for the bot's answer; 504 when none arrives in time or too many requests are waiting.
    sync::ClientResponse ask(sync::ClientRequest request, std::chrono::seconds timeout) const;

    // As ask(), with the answer as the response. An Error answer has status 200 too.
    Response relay(sync::ClientRequest request, std::chrono::seconds timeout) const;

    // Sends a command without waiting for its effect; 404 when the bot is not connected.
    void send(sync::RemoteAction action) const;

private:
    const Call& call_;
    const Storage::Id id_;
};

}  // namespace qv::web
