#include "bot/bot.h"

#include <chrono>
#include <exception>
#include <thread>
#include <utility>

#include "base/error.h"
#include "base/file.h"
#include "base/interrupt.h"
#include "base/log.h"
#include "base/thread.h"
#include "bot/game_log.h"
#include "bot/poller.h"
#include "bot/startup_sync.h"
#include "plugins/all_plugins.h"

namespace qv {
namespace {

// When this many events are waiting, the log reader blocks.
constexpr std::size_t event_queue_size = 1024;
constexpr std::chrono::seconds flush_timeout{15};

}  // namespace

Bot::Bot(const QuorvaneConfig& config, std::string config_path, RconClient rcon, Storage& storage,
         const BotWording& wording)
    : server_(config.server),
      config_path_(std::move(config_path)),
      wording_(wording),
      rcon_(std::move(rcon)),
      parser_(rcon_, event_registry_),
      game_(std::string(parser_.game_name())),
      events_(event_queue_size),
      context_{.rcon = rcon_,
               .storage = storage,
               .game = game_,
               .event_registry = event_registry_,
               .parser = parser_,
               .clients = clients_,
               .publish = [this](Event event) { return events_.try_push(std::move(event)); },
               .rebuild =
                   [this] {
                       if (!synchronize(context_, wording_))
                           throw Error("The game server did not list its players");
                   },
               .controls = controls()} {
    log::info("Game parser initialized", {{"game", parser_.game_name()}});
    for (auto& plugin : make_plugins()) plugins_.register_plugin(std::move(plugin));
    plugins_.startup_all(config.plugins);
    log::info("All plugins started");
}

// These run on the event thread, so they may use plugins_ without a lock.
BotControls Bot::controls() {
    return {
        .stop = [this] { stop_.request_stop(); },
        .restart =
            [this] {
                restart_requested_ = true;
                stop_.request_stop();
            },
        .reload_settings =
            [this] { plugins_.load_settings(QuorvaneConfig::from_file(config_path_).plugins); }};
}

void Bot::run(EventHandler::Forward forward, const std::function<void()>& on_players_loaded) {
    run_threads(std::move(forward), on_players_loaded);
    // Queued penalties and the reply to "!die" still go out.
    rcon_.flush(Priority::interactive, flush_timeout);
}

void Bot::run_threads(EventHandler::Forward forward,
                      const std::function<void()>& on_players_loaded) {
    // On return the poller stops first; the event handler then drains its queue.
    const std::jthread handler =
        start_thread("events", [&](const std::stop_token& stop) { handle_events(forward, stop); });
    const std::jthread poller = start_thread("poller", [&](const std::stop_token& stop) {
        Poller(context_, [&](Event event) { events_.push(std::move(event)); }).run(stop);
    });
    log::info(wording_.poller_started);
    serve(on_players_loaded);
}

void Bot::handle_events(EventHandler::Forward forward, const std::stop_token& stop) {
    const std::stop_callback close_queue(stop, [this] { events_.close(); });
    log::info(wording_.handler_started);
    EventHandler handler(context_, plugins_, std::move(forward), [this] { return events_.peek(); });
    while (auto event = events_.pop()) {
        try {
            handler.handle(*std::move(event));
        } catch (const std::exception& error) {
            log::error("Event handling failed", {{"error", error.what()}});
        }
    }
    log::info("Event handler stopped");
}

void Bot::serve(const std::function<void()>& on_players_loaded) {
    if (!server_.game_log) {
        synchronize(context_, wording_);
        on_players_loaded();
        const Interrupt interrupt;
        log::info("No game log configured — running in RCON-only mode");
        log::info("Press Ctrl+C to stop");
        interrupt.wait(stop_.get_token());
        return;
    }
    const std::chrono::duration<double> delay(server_.delay);
    GameLog game_log(expand_home(*server_.game_log),
                     std::chrono::duration_cast<std::chrono::nanoseconds>(delay),
                     wording_.following);
    bool is_open = false;
    while (!is_open) {
        // The log is opened first, so that a player who joins during the sync is not missed.
        is_open = game_log.open(context_);
        game_.change([&](Game& game) { game.follows_log = is_open; });
        synchronize(context_, wording_);
        on_players_loaded();
        if (!is_open && !sleep_for(std::chrono::seconds(60), stop_.get_token())) return;
    }
    game_log.follow(context_, events_, stop_.get_token());
}

}  // namespace qv
