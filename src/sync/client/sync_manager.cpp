#include "sync/client/sync_manager.h"

#include <algorithm>
#include <exception>

#include "base/directory.h"
#include "base/file.h"
#include "base/log.h"
#include "base/thread.h"
#include "net/certificates.h"
#include "net/sha256.h"
#include "record/json.h"
#include "sync/client/command_channel.h"
#include "sync/client/payloads.h"
#include "sync/client/reactor.h"
#include "sync/client/request_poll.h"

namespace qv::sync {
namespace {

using Clock = std::chrono::steady_clock;

constexpr std::uint32_t days_to_keep_sent_events = 7;

struct SavedRights {
    std::string certificate;  // pairing again gives the bot a new one, and ends these rights
    std::vector<EffectivePermission> permissions;

    QV_RECORD(SavedRights,
              QV_FIELD(certificate),
              QV_FIELD(permissions));
};

// Empty after a failure, which is logged.
std::string read_fingerprint(const std::filesystem::path& certificate) try {
    return net::cert_fingerprint(certificate);
} catch (const Error& error) {
    log::error("Client sync manager failed", {{"error", error.what()}});
    return "";
}

// Identifies the bot before the master has given it an id, and after it was paired again.
Storage::Id local_id(const std::filesystem::path& config_path) {
    net::Sha256 hash;
    hash.update(std::filesystem::absolute(config_path).lexically_normal().string());
    return std::stoll(hash.hex_digest().substr(0, 15), nullptr, 16);
}

}  // namespace

SyncPeriods SyncPeriods::of(const ClientSection& settings) {
    return {.heartbeat = saturating_seconds(settings.heartbeat_interval),
            .player_push = saturating_seconds(settings.sync_interval)};
}

ClientSyncManager::ClientSyncManager(const ClientSection& settings, Storage& storage,
                                     const std::filesystem::path& config_path,
                                     update::LiveSettings& update_settings,
                                     const SyncPeriods& periods)
    : settings_(settings),
      periods_(periods),
      update_settings_(update_settings),
      link_(settings, periods.request_timeout),
      fingerprint_(read_fingerprint(link_.tls_files().certificate)),
      rights_path_(config_path.parent_path() / "state" / "fleet-rights.json"),
      offline_queue_(storage, local_id(config_path)),
      events_(link_, offline_queue_),
      config_(link_, config_path),
      handlers_{.storage = storage,
                .config_path = config_path,
                .server_name = settings.server_name,
                .update_settings = update_settings} {
    log::info("Starting client sync manager", {{"master", settings.master_url}});
    load_rights();
    threads_.push_back(start_thread("sync", [this](auto stop) { run_connections(stop); }));
    threads_.push_back(start_thread("sync-events", [this](auto stop) { events_.run(stop); }));
    threads_.push_back(start_thread("sync-requests", [this](auto stop) { run_requests(stop); }));
}

ClientSyncManager::~ClientSyncManager() {
    for (std::jthread& thread : threads_) thread.request_stop();
}

void ClientSyncManager::attach_bot_context(const BotContext& bot) {
    {
        const std::lock_guard lock(rights_mutex_);
        bot.clients.set_fleet_rights(rights_);
        handlers_.bot = &bot;
    }
    threads_.push_back(start_thread("sync-ws", [this, &bot](auto stop) {
        run_command_channel(link_, bot, messages_, periods_.reconnect, stop);
    }));
    threads_.push_back(start_thread("reactor", [this, &bot](auto stop) {
        if (!commands_allowed_.newer_than(0, std::chrono::nanoseconds::max(), stop)) return;
        while (const auto message = messages_.pop(stop))
            react(*message, bot, update_settings_.get().url);
    }));
}

void ClientSyncManager::forward(const Event& event) {
    events_.add(event_payload(event, *handlers_.bot));
}

void ClientSyncManager::run_connections(const std::stop_token& stop) {
    if (fingerprint_.empty()) return;
    while (const auto registration = register_bot(stop)) {
        log::info("Registered with master", {{"server_id", registration->server_id},
                                             {"config_version", registration->config_version}});
        config_.on_registered(*registration, stop);
        log::info("Connected to master, starting event forwarding");
        run_connection(link_.set_connected(registration->server_id), stop);
        if (stop.stop_requested()) return;
        log::warn("Lost connection to master, entering offline mode");
        sleep_for(periods_.reconnect, stop);
    }
}

// Retries until it succeeds; nullopt after a stop request.
std::optional<RegisterResponse> ClientSyncManager::register_bot(const std::stop_token& stop) {
    const std::string body =
        record::to_json(RegisterRequest{settings_.server_name, "", 0, fingerprint_});
    while (!stop.stop_requested()) {
        try {
            const auto response = link_.post("register", body, stop);
            if (!response.ok())
                throw Error("Registration failed with status {}", response.status_text());
            return record::from_json<RegisterResponse>(response.body);
        } catch (const Error& error) {
            if (stop.stop_requested()) break;
            log::warn("Failed to register with master, will retry", {{"error", error.what()}});
        }
        sleep_for(periods_.registration_retry, stop);
    }
    return std::nullopt;
}

void ClientSyncManager::run_connection(const Connection& connection, const std::stop_token& stop) {
    Clock::time_point next_heartbeat = Clock::now();
    Clock::time_point next_push = next_heartbeat;
    while (link_.stays_connected(connection, std::min(next_heartbeat, next_push) - Clock::now(),
                                 stop)) {
        if (next_heartbeat <= next_push) {
            heartbeat(connection, stop);
            next_heartbeat = deadline_after(periods_.heartbeat);
        } else {
            prune_offline_queue();
            push_players(connection.server_id, stop);
            next_push = deadline_after(periods_.player_push);
        }
    }
}

void ClientSyncManager::heartbeat(const Connection& connection, const std::stop_token& stop) {
    try {
        const HeartbeatRequest request = heartbeat_payload(connection.server_id, handlers_.bot);
        const auto response = link_.deliver("heartbeat", record::to_json(request), stop);
        if (!response.ok()) throw Error("master answered {}", response.status_text());
        const auto answer = record::from_json<HeartbeatResponse>(response.body);
        if (config_.has_gone_back(answer.config_version))
            throw net::HttpError("the master's config version has gone back");
        adopt(answer, stop);
    } catch (const net::HttpError& error) {
        if (!stop.stop_requested()) log::warn("Heartbeat failed", {{"error", error.what()}});
        link_.set_lost(connection);
    } catch (const std::exception& error) {
        log::warn("Heartbeat not accepted", {{"error", error.what()}});
    }
}

void ClientSyncManager::adopt(const HeartbeatResponse& answer, const std::stop_token& stop) {
    for (const PenaltySync& penalty : answer.pending_global_bans) {
        // Nothing takes from the queue while the game server is not configured.
        messages_.try_push(message::GlobalPenalty{penalty});
    }
    grant_rights(answer.effective_permissions);
    save_rights(answer.effective_permissions);
    update_settings_.adopt({answer.update_channel, answer.update_interval, answer.update_enabled},
                           RunMode::Client, handlers_.config_path);
    config_.on_heartbeat(answer.config_version, stop);
}

void ClientSyncManager::grant_rights(const std::vector<EffectivePermission>& permissions) {
    FleetRights rights;
    for (const auto& [guid, group_bits] : permissions) {
        if (!guid.empty()) rights.group_bits[guid] = std::max(rights.group_bits[guid], group_bits);
    }
    const std::lock_guard lock(rights_mutex_);
    rights_ = std::move(rights);
    if (const BotContext* bot = handlers_.bot) bot->clients.set_fleet_rights(rights_);
}

void ClientSyncManager::load_rights() {
    try {
        const auto saved = record::from_json<SavedRights>(read_file(rights_path_));
        if (saved.certificate == fingerprint_) grant_rights(saved.permissions);
    } catch (const Error& error) {
        log::debug("No saved rights of the master", {{"error", error.what()}});
    }
}

void ClientSyncManager::save_rights(const std::vector<EffectivePermission>& permissions) const {
    const std::string text = record::to_indented_json(SavedRights{fingerprint_, permissions});
    if (try_read_file(rights_path_) == text) return;
    try {
        create_directory_tree(rights_path_.parent_path());
        replace_private_file(rights_path_, text);
    } catch (const std::exception& error) {
        log::warn("Failed to save the master's rights",
                  {{"path", rights_path_.string()}, {"error", error.what()}});
        // The old file may grant rights that the master has withdrawn.
        std::error_code ignored;
        std::filesystem::remove(rights_path_, ignored);
    }
}

void ClientSyncManager::prune_offline_queue() {
    try {
        offline_queue_.prune(days_to_keep_sent_events);
    } catch (const StorageError& error) {
        log::debug("Failed to prune the sync queue", {{"error", error.what()}});
    }
}

void ClientSyncManager::push_players(std::int64_t server_id, const std::stop_token& stop) {
    const BotContext* bot = handlers_.bot;
    if (!bot) return;
    const PlayerSyncBatch batch{server_id, player_payloads(bot->clients)};
    if (batch.players.empty()) return;
    try {
        const auto response = link_.post("players", record::to_json(batch), stop);
        if (!response.ok())
            log::warn("Master refused the player list", {{"status", response.status}});
    } catch (const net::HttpError& error) {
        log::debug("Player sync push failed (will retry next tick)", {{"error", error.what()}});
    }
}

void ClientSyncManager::run_requests(const std::stop_token& stop) {
    handlers_.stop = stop;
    while (const auto connection = link_.wait_for_connection(stop)) {
        poll_requests(link_, *connection, handlers_);
        sleep_for(periods_.request_poll, stop);
    }
}

}  // namespace qv::sync
