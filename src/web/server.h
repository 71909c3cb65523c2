#pragma once

#include <stop_token>
#include <string>

#include "base/broadcast.h"
#include "core/bot_context.h"
#include "core/event.h"
#include "storage/storage.h"

namespace qv {

struct QuorvaneConfig;

namespace sync {
class Master;
}

namespace web {

// What the web server works with. The references must stay valid until start_server() returns.
struct Services {
    const QuorvaneConfig& config;  // copied at start; later changes of the file do not show
    std::string config_path;
    Storage& storage;
    Broadcast<Event>& live_events;    // what browsers see as it happens
    const BotContext* bot = nullptr;  // null in a process that has no game server of its own
    sync::Master* master = nullptr;   // null except on a master
};

// Serves the web interface, its API and the live feed on the address and port of [web]. Returns
// only when `stop` is requested; throws Error when it cannot serve, for example because the port is
// taken. Makes the first account when the store has none.
void start_server(const Services& services, std::stop_token stop);

}  // namespace web
}  // namespace qv
