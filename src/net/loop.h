#pragma once

#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/post.hpp>
#include <boost/asio/ssl/context.hpp>
#include <boost/beast/core/basic_stream.hpp>
#include <boost/beast/core/rate_policy.hpp>
#include <memory>
#include <mutex>
#include <optional>
#include <stop_token>
#include <unordered_map>

#include "net/http_server.h"
#include "net/worker_pool.h"

// The inside of the HTTP server; only its own sources include this.
namespace qv::net {

namespace asio = boost::asio;
namespace beast = boost::beast;
using tcp = asio::ip::tcp;
using TcpStream =
    beast::basic_stream<tcp, asio::io_context::executor_type, beast::unlimited_rate_policy>;
using TcpSocket = TcpStream::socket_type;

// What the loop closes when the server ends.
class Connection {
public:
    virtual ~Connection() = default;
    virtual void close() = 0;
};

// The connections that one I/O thread serves. All that happens to a connection happens on that
// thread, so that connections need no lock. A connection keeps its loop alive.
class Loop {
public:
    asio::io_context context{1};

    void add(const std::shared_ptr<Connection>& connection) {
        std::lock_guard lock(mutex_);
        connections_.emplace(connection.get(), connection);
    }

    void remove(Connection* connection) {
        std::lock_guard lock(mutex_);
        connections_.erase(connection);
    }

    // On the loop's thread.
    void close_connections() {
        std::unordered_map<Connection*, std::weak_ptr<Connection>> open;
        {
            std::lock_guard lock(mutex_);
            open = connections_;
        }
        for (const auto& [address, connection] : open) {
            if (const auto held = connection.lock()) held->close();
        }
    }

private:
    std::mutex mutex_;
    std::unordered_map<Connection*, std::weak_ptr<Connection>> connections_;
};

// What all connections of a server share. It outlives their reading and writing, not them.
struct Service {
    Service(ServerOptions chosen, HttpServer::Handler answer)
        : options(std::move(chosen)),
          handler(std::move(answer)),
          pool(std::make_unique<WorkerPool>(options.name, options.workers)) {
        if (options.tls) tls.emplace(server_tls_context(*options.tls).release());
    }

    const ServerOptions options;
    const HttpServer::Handler handler;
    std::optional<asio::ssl::context> tls;
    std::stop_source stop;
    std::unique_ptr<WorkerPool> pool;
};

// Serves the connection, with TLS when the service has it. On the loop's thread.
void serve(TcpSocket socket, Service& service, const std::shared_ptr<Loop>& loop);

}  // namespace qv::net
