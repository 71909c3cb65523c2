#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "core/event.h"
#include "net/http_server.h"
#include "web/app_state.h"
#include "web/live_feed.h"
#include "web/router.h"

namespace qv::web {

// What the web server works with. Everything must outlive the server.
struct Dependencies {
    const QuorvaneConfig& config;  // copied
    std::string config_path;
    Storage& storage;
    const BotContext* bot = nullptr;  // null in a process that has no game server of its own
    sync::Master* master = nullptr;   // null except on a master
};

// The options of the web interface's listener, with its limits.
net::ServerOptions listener_options(std::string address);

// The web interface, its API and the live feed, on the address of [web].
class Server {
public:
    // Starts serving, and creates the first account if there is none. Throws if it cannot start,
    // for example because the port is in use.
    explicit Server(const Dependencies& dependencies);

    std::uint16_t port() const { return listener_->port(); }
    // Sends an event of the bot to the live feed. Never waits.
    void send(Event event) { live_feed_.send(std::move(event)); }

private:
    LiveFeed live_feed_;
    AppState app_;
    Router router_;
    std::optional<net::HttpServer> listener_;
};

}  // namespace qv::web
