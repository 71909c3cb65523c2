#pragma once

#include <chrono>
#include <filesystem>
#include <mutex>
#include <thread>
#include <vector>

#include "core/bot_context.h"
#include "core/fleet_rights.h"
#include "sync/client/config_puller.h"
#include "sync/client/event_forwarder.h"
#include "sync/client/master_link.h"
#include "sync/handlers/context.h"
#include "sync/protocol/message.h"
#include "update/live_settings.h"

namespace qv::sync {

struct SyncPeriods {
    std::chrono::nanoseconds heartbeat;
    std::chrono::nanoseconds player_push;
    std::chrono::nanoseconds request_poll = std::chrono::seconds(2);
    std::chrono::nanoseconds registration_retry = std::chrono::seconds(10);
    std::chrono::nanoseconds reconnect = std::chrono::seconds(5);  // after a loss
    std::chrono::milliseconds request_timeout = std::chrono::seconds(30);

    static SyncPeriods of(const ClientSection& settings);
};

// A client bot's link to its master, running from construction to destruction. Heartbeats, events,
// requests, the websocket and remote commands each have a thread, so that none of them delays the
// others. The master may be away for any time.
class ClientSyncManager {
public:
    // The store and the update settings must outlive the manager.
    ClientSyncManager(const ClientSection& settings, Storage& storage,
                      const std::filesystem::path& config_path,
                      update::LiveSettings& update_settings, const SyncPeriods& periods);
    ~ClientSyncManager();

    // Makes the bot available to requests and remote commands, and gives its players the rights
    // that the master grants. Call it once, before the bot handles events. The bot must outlive the
    // manager.
    void attach_bot_context(const BotContext& bot);

    // Remote commands are queued until this is called. Call it when the bot has loaded the current
    // players: a ban names a slot, and cannot be stored while its player is unknown.
    void allow_remote_commands() { commands_allowed_.set(true); }

    // Takes an event of the attached bot without waiting for the network.
    void forward(const Event& event);

    // Gets a new version each time the master's configuration has been written to the file.
    const Latest<bool>& config_changes() const { return config_.changes(); }

private:
    void run_connections(const std::stop_token& stop);
    std::optional<RegisterResponse> register_bot(const std::stop_token& stop);
    void run_connection(const Connection& connection, const std::stop_token& stop);
    void heartbeat(const Connection& connection, const std::stop_token& stop);
    void adopt(const HeartbeatResponse& answer, const std::stop_token& stop);
    void grant_rights(const std::vector<EffectivePermission>& permissions);
    void load_rights();
    void save_rights(const std::vector<EffectivePermission>& permissions) const;
    void prune_offline_queue();
    void push_players(std::int64_t server_id, const std::stop_token& stop);
    void run_requests(const std::stop_token& stop);

    const ClientSection settings_;
    const SyncPeriods periods_;
    update::LiveSettings& update_settings_;
    MasterLink link_;
    const std::string fingerprint_;            // of the bot's certificate; empty after an error
    const std::filesystem::path rights_path_;  // the last answer's, for a start without the master
    SyncQueue offline_queue_;
    EventForwarder events_;
    ConfigPuller config_;
    HandlerContext handlers_;
    Queue<SyncMessage> messages_{256};
    Latest<bool> commands_allowed_{false};

    std::mutex rights_mutex_;  // keeps a bot that is being attached from missing an update
    FleetRights rights_;

    std::vector<std::jthread> threads_;
};

}  // namespace qv::sync
