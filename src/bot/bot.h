#pragma once

#include <atomic>
#include <functional>
#include <stop_token>
#include <string>

#include "base/queue.h"
#include "bot/event_handler.h"
#include "bot/wording.h"
#include "config/config.h"
#include "core/bot_context.h"
#include "parsers/urbanterror/urban_terror_parser.h"
#include "plugins/registry.h"

namespace qv {

// The bot for one game server: owns its components and runs their threads.
class Bot {
public:
    // Registers the plugins and starts them. The store must outlive the bot. Throws Error when the
    // bot cannot start with this configuration.
    Bot(const QuorvaneConfig& config, std::string config_path, RconClient rcon, Storage& storage,
        const BotWording& wording);

    const BotContext& context() const { return context_; }

    // Loads the current players, then handles events until a stop is requested or, without a game
    // log, until Ctrl+C. Returns after the queued events have been handled.
    // `on_players_loaded` is called after each attempt to load the players, successful or not.
    void run(EventHandler::Forward forward, const std::function<void()>& on_players_loaded = [] {});

    // Whether run() returned because an admin requested a restart.
    bool restart_requested() const { return restart_requested_; }

private:
    BotControls controls();
    void run_threads(EventHandler::Forward forward, const std::function<void()>& on_players_loaded);
    void handle_events(EventHandler::Forward forward, const std::stop_token& stop);
    void serve(const std::function<void()>& on_players_loaded);

    const ServerSection server_;
    const std::string config_path_;
    const BotWording wording_;
    const RconClient rcon_;
    const EventRegistry event_registry_;
    const UrbanTerrorParser parser_;
    GameState game_;
    Clients clients_;
    Queue<Event> events_;
    std::stop_source stop_;
    std::atomic<bool> restart_requested_ = false;
    const BotContext context_;
    PluginRegistry plugins_;
};

}  // namespace qv
