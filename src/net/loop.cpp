#include "net/loop.h"

#include <utility>
#include <vector>

#include "base/log.h"
#include "net/listen.h"

namespace qv::net {

std::string Peer::text() const {
    return address_text(address, port);
}

void Loop::run() {
    while (!context.stopped()) {
        try {
            context.run();
        } catch (const std::exception& error) {
            log::error("Connection handler failed", {{"error", error.what()}});
        }
    }
}

void Loop::add(const std::shared_ptr<Connection>& connection) {
    const std::lock_guard lock(mutex_);
    connections_.emplace(connection.get(), connection);
}

void Loop::remove(Connection* connection) {
    const std::lock_guard lock(mutex_);
    connections_.erase(connection);
}

void Loop::close_overdue() {
    for (const auto& connection : live_connections()) {
        if (connection->is_overdue()) connection->shut_down();
    }
}

void Loop::close_all() {
    for (const auto& connection : live_connections()) connection->shut_down();
}

std::vector<std::shared_ptr<Connection>> Loop::live_connections() {
    // No reference may be dropped under the mutex: a connection's destructor calls remove().
    std::vector<std::shared_ptr<Connection>> live;
    const std::lock_guard lock(mutex_);
    live.reserve(connections_.size());
    for (const auto& [address, entry] : connections_) {
        if (auto connection = entry.lock()) live.push_back(std::move(connection));
    }
    return live;
}

Service::Service(ServerOptions server_options, HttpServer::Handler request_handler)
    : options(std::move(server_options)),
      handler(std::move(request_handler)),
      pool(std::make_unique<WorkerPool>(options.name, options.workers)) {
    if (options.tls) tls.emplace(server_tls_context(*options.tls).release());
}

Response Service::run_handler(Request& request, const Peer& peer) const {
    request.peer_address = peer.address;
    request.peer_port = peer.port;
    request.certificate = peer.certificate;
    request.stop = stop.get_token();
    try {
        return handler(request);
    } catch (const std::exception& error) {
        log::error("Request failed",
                   {{"method", request.method}, {"path", request.path}, {"error", error.what()}});
        return Response::text(500, "Internal server error");
    }
}

Response not_an_upgrade() {
    return Response::text(400, "Expected a websocket upgrade");
}

void log_connection_error(const Peer& peer, std::string_view error) {
    log::error("Connection error", {{"peer", peer.text()}, {"error", error}});
}

}  // namespace qv::net
