#pragma once

#include <chrono>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <stop_token>
#include <string>
#include <vector>

#include "base/error.h"
#include "base/guarded.h"
#include "storage/storage.h"
#include "sync/master/bot_connections.h"
#include "sync/master/hub_action_logs.h"
#include "sync/master/request_queue.h"
#include "sync/protocol/host_info.h"
#include "sync/protocol/hub_action.h"
#include "sync/protocol/remote_command.h"
#include "sync/protocol/request.h"
#include "sync/protocol/response.h"

namespace qv::sync {

// A bot or hub did not answer in time, or the master is shutting down.
class NoAnswer : public Error {
public:
    using Error::Error;
};

struct ClientVersionInfo {
    std::optional<std::string> version;
    std::optional<std::string> build_hash;
    Time reported_at = now();
};

// The latest value for each server or hub id. Thread-safe.
template <class T>
class LatestById {
public:
    void set(Storage::Id id, T value) {
        values_.change([&](auto& values) { values.insert_or_assign(id, std::move(value)); });
    }

    void erase(Storage::Id id) {
        values_.change([&](auto& values) { values.erase(id); });
    }

    std::optional<T> get(Storage::Id id) const {
        return values_.read([&](const auto& values) {
            const auto entry = values.find(id);
            return entry == values.end() ? std::nullopt : std::optional(entry->second);
        });
    }

private:
    Guarded<std::map<Storage::Id, T>> values_;
};

// The in-memory state of a fleet, shared by the web API and the internal API. Nothing in it
// survives a restart. Thread-safe. No operation checks that a server or hub id exists. To change a
// server's configuration, see server_config.h.
class Master {
public:
    using Id = Storage::Id;
    using HubTicket = RequestQueue<HubAction, HubResponse>::Ticket;

    // `send_timeout` limits the waits for space in a bot's websocket queue and for its
    // confirmation.
    explicit Master(Storage& store, std::chrono::nanoseconds send_timeout = std::chrono::seconds(5))
        : storage(store), connections(store, send_timeout) {}

    // Queues the request for the bot's next poll and waits for the answer. Throws NoAnswer; a
    // request that the bot has not fetched by then is withdrawn.
    ClientResponse send_request_to_server(Id server_id, ClientRequest request,
                                          std::chrono::nanoseconds timeout,
                                          const std::stop_token& stop = {});

    // Sends a command over the bot's websocket and waits until the bot has read it. Its outcome is
    // not reported.
    SendResult send_to_server(Id server_id, RemoteAction action) const;

    // Queues the action for the hub's next heartbeat and waits for the result. Throws NoAnswer; an
    // action that the hub has not fetched by then is withdrawn.
    HubResponse send_action_to_hub(Id hub_id, HubAction action, std::chrono::nanoseconds timeout,
                                   const std::stop_token& stop = {});

    // Queues the action and returns the id under which `hub_action_logs` collects its progress and
    // its result. Returns an empty id, and queues nothing, for the installation of a bot while the
    // hub installs another one under the same slug.
    std::string enqueue_hub_action(Id hub_id, HubAction action);

    // As enqueue_hub_action(), for a caller that acts on the result. The ticket receives it even
    // after the progress log has been purged.
    std::unique_ptr<HubTicket> track_hub_action(Id hub_id, HubAction action);

    // Waits for the result of a tracked action. If the hub does not fetch it within
    // `fetch_timeout`, it is withdrawn and logged as failed, and the result is nullopt; likewise
    // after a stop request, or when the hub has not answered a day after it fetched the action.
    std::optional<HubResponse> finish_hub_action(HubTicket& ticket,
                                                 std::chrono::nanoseconds fetch_timeout,
                                                 const std::stop_token& stop);

    Storage& storage;

    BotConnections connections;
    RequestQueue<ClientRequest, ClientResponse> bot_requests;
    LatestById<ClientVersionInfo> client_versions;
    Guarded<std::set<Id>> pending_configs;            // saved, and the bot has not learnt of it yet
    LatestById<GameServerWizardParams> wizard_stash;  // what the install wizard last sent to a bot
    LatestById<response::InstallComplete> saved_installs;  // until the wizard starts the next one

    RequestQueue<HubAction, HubResponse> hub_actions;
    HubActionLogs hub_action_logs;
    LatestById<std::vector<std::string>> fetched_hub_actions;  // by each hub's last request
    LatestById<ClientVersionInfo> hub_versions;
    LatestById<std::vector<HubClientStatus>> hub_clients;  // from each hub's last heartbeat
};

}  // namespace qv::sync
