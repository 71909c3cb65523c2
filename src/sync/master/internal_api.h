#pragma once

#include <array>
#include <functional>
#include <memory>
#include <mutex>
#include <string>

#include "config/config.h"
#include "net/http.h"
#include "net/routes.h"
#include "storage/storage.h"

namespace qv::net {
class HttpServer;
}

namespace qv::sync {

class Master;

struct InternalApiOptions {
    MasterSection config;
    std::string public_ip;  // under which new bots reach the master
    // Called with the server id after each registration of a bot. Must not wait.
    std::function<void(Storage::Id)> on_bot_registered = {};
};

// The routes under "/internal/" that bots and hubs call. Thread-safe.
class InternalApi {
public:
    InternalApi(Master& master, InternalApiOptions options);

    net::Response answer(const net::Request& request) const;

    // Serves the routes with mutual TLS on the address of [master] until the result is destroyed.
    // Throws Error when the TLS files or the address are unusable.
    std::unique_ptr<net::HttpServer> listen() const;

private:
    Master& master_;
    const InternalApiOptions options_;
    net::Routes paths_;
    // Chosen by the caller's certificate, so that a whole fleet does not register one at a time.
    mutable std::array<std::mutex, 64> registration_mutexes_;
};

// The URL of the internal API that new bots and hubs are given.
std::string master_sync_url(const std::string& public_ip, const MasterSection& config);

}  // namespace qv::sync
