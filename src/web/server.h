#pragma once

#include <stop_token>
#include <string>

#include "base/broadcast.h"
#include "core/bot_context.h"
#include "core/event.h"
#include "net/http_server.h"
#include "storage/storage.h"

namespace qv {

struct QuorvaneConfig;

namespace sync {
class Master;
}

namespace web {

// The web server's dependencies. They must stay valid until start_server() returns.
struct Services {
    const QuorvaneConfig& config;  // copied at start-up
    std::string config_path;
    Storage& storage;
    Broadcast<Event>& live_events;    // source of the live feed
    const BotContext* bot = nullptr;  // null in a process that has no game server of its own
    sync::Master* master = nullptr;   // null except on a master
};

// The options of the web interface's listener, with its limits.
net::ServerOptions listener_options(std::string address);

// Serves the web interface, its API and the live feed on the address of [web], and creates the
// first account if there is none. Blocks until `stop` is requested. Throws Error if it cannot
// start, for example because the port is in use.
void start_server(const Services& services, std::stop_token stop);

}  // namespace web
}  // namespace qv
