#include "main/run_modes.h"

#include <chrono>
#include <optional>
#include <thread>

#include "base/critical_section.h"
#include "base/log.h"
#include "base/restart.h"
#include "base/thread.h"
#include "bot/bot.h"
#include "storage/create_storage.h"
#include "sync/client/pushed_config.h"
#include "sync/client/sync_manager.h"
#include "update/update_loop.h"

namespace qv {
namespace {

using namespace std::chrono_literals;

constexpr auto forever = std::chrono::nanoseconds::max();

[[noreturn]] void exit_for_restart() {
    std::this_thread::sleep_for(500ms);
    exit_process(0);
}

[[noreturn]] void wait_for_configuration(const Latest<bool>& changes,
                                         const std::string& config_path) {
    log::info("Game server not configured — waiting for configuration from master...");
    log::info("Configure this server from the master's web dashboard.");
    for (std::uint64_t seen = 0;;) {
        seen = changes.newer_than(seen, forever)->version;
        log::info("Game server configuration received from master — restarting...");
        if (sync::is_configured(QuorvaneConfig::from_file(config_path).server)) break;
        log::warn(
            "Received config update but game server still not configured, continuing to wait...");
    }
    log::info("Configuration is valid, exiting for supervisor restart with game server connection");
    exit_for_restart();
}

std::jthread start_restart_watcher(const Latest<bool>& changes) {
    return start_thread("restart-watch", [&changes](const std::stop_token& stop) {
        if (!changes.newer_than(0, forever, stop)) return;
        log::warn("Configuration updated by master — exiting for restart");
        // exit_process() waits too, but would delay a shutdown.
        if (wait_for_critical_sections(stop)) exit_for_restart();
    });
}

// Retries until the name resolves. The process stays alive so that the master can correct it.
SocketAddress resolve_rcon_address(const ServerSection& server) {
    const std::string host = server.effective_rcon_ip();
    const std::uint16_t port = server.effective_rcon_port();
    for (bool is_retry = false;; is_retry = true) {
        try {
            const SocketAddress address = resolve_host_port(host, port);
            if (is_retry)
                log::info("RCON address now resolvable, continuing startup",
                          {{"addr", address.text()}});
            return address;
        } catch (const Error& error) {
            if (!is_retry) {
                log::error(
                    "Failed to resolve RCON address — fix the 'address' setting in the master UI. "
                    "Staying alive and will retry on next config update.",
                    {{"host", host}, {"port", port}, {"error", error.what()}});
            }
        }
        std::this_thread::sleep_for(300s);
    }
}

// Returns whether an administrator asked for a restart.
bool run_fleet_bot(const QuorvaneConfig& config, const std::string& config_path) {
    UpdateSection update_section = config.update;
    update::migrate_legacy_switch(update_section, config_path);
    update::LiveSettings update_settings(update_section);
    const auto storage = create_storage(config.quorvane.database);
    log::info("Local cache database connected");

    std::optional<Bot> bot;  // outlives the sync manager, whose threads use it
    sync::ClientSyncManager manager(*config.client, *storage, config_path, update_settings,
                                    sync::SyncPeriods::of(*config.client));
    const std::jthread updates = update::start_update_loop(update_settings);
    if (!sync::is_configured(config.server))
        wait_for_configuration(manager.config_changes(), config_path);

    const std::jthread watcher = start_restart_watcher(manager.config_changes());
    const SocketAddress address = resolve_rcon_address(config.server);
    log::info("RCON client configured", {{"addr", address.text()}});
    bot.emplace(config, config_path, RconClient(address, config.server.rcon_password), *storage,
                fleet_wording);
    manager.attach_bot_context(bot->context());
    bot->run([&](const Event& event) { manager.forward(event); },
             [&] { manager.allow_remote_commands(); });
    return bot->restart_requested();
}

}  // namespace

void run_client(const QuorvaneConfig& config, const std::string& config_path) {
    log::info("Starting in CLIENT mode");
    const bool restart = run_fleet_bot(config, config_path);
    log::info("Client bot shutdown complete");
    if (restart) restart_process();
}

}  // namespace qv
