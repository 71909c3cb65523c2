#pragma once

#include <atomic>
#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/post.hpp>
#include <boost/asio/ssl/context.hpp>
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "net/connection_limiter.h"
#include "net/http_server.h"
#include "net/worker_pool.h"

// Internals of the HTTP server; not for use outside this module.
namespace qv::net {

namespace asio = boost::asio;
using tcp = asio::ip::tcp;
using TcpSocket = asio::basic_stream_socket<tcp, asio::io_context::executor_type>;

constexpr std::uint32_t header_size_limit = 16 * 1024;  // of all headers of a request

// The client at the other end of a connection.
struct Peer {
    std::string address;
    std::uint16_t port = 0;
    std::string certificate = {};  // its fingerprint; empty without TLS

    std::string text() const;  // "192.0.2.7:51234"
};

// A connection of any protocol. Its loop closes it at its deadline or when the server stops.
class Connection {
public:
    virtual ~Connection() = default;
    // Call on the loop's thread.
    virtual void shut_down() = 0;

    bool is_overdue() const { return Clock::now() > deadline_.load(); }

    // A connection that switches protocols passes its slot on to its successor.
    std::unique_ptr<ConnectionLimiter::Slot> slot;

protected:
    using Clock = std::chrono::steady_clock;

    void set_deadline(std::chrono::seconds timeout) { deadline_ = Clock::now() + timeout; }
    void clear_deadline() { deadline_ = Clock::time_point::max(); }

private:
    std::atomic<Clock::time_point> deadline_ = Clock::time_point::max();
};

// The connections that one I/O thread serves. A connection keeps its loop alive.
class Loop {
public:
    asio::io_context context{1};

    // Runs handlers until no work is left. An exception ends only the handler that threw it.
    void run();

    void add(const std::shared_ptr<Connection>& connection);
    void remove(Connection* connection);

    // Call these on the loop's thread.
    void close_overdue();
    void close_all();

private:
    std::vector<std::shared_ptr<Connection>> live_connections();

    std::mutex mutex_;
    std::unordered_map<Connection*, std::weak_ptr<Connection>> connections_;
};

// The state shared by all connections of a server. It outlives their I/O and their handlers, but a
// closed websocket may outlive it.
struct Service {
    Service(ServerOptions server_options, HttpServer::Handler request_handler);

    // Completes the request with the peer's details. An exception is logged and becomes a 500.
    Response run_handler(Request& request, const Peer& peer) const;

    const ServerOptions options;
    const HttpServer::Handler handler;
    std::optional<asio::ssl::context> tls;
    std::stop_source stop;
    std::unique_ptr<WorkerPool> pool;
};

// The response when a handler opens a websocket for a request that is not an upgrade.
Response not_an_upgrade();

// Only for peers with a certificate: anonymous clients could flood the log.
void log_connection_error(const Peer& peer, std::string_view error);

// Serves the connection, with TLS if the service has it. Call on the loop's thread.
void serve(TcpSocket socket, std::unique_ptr<ConnectionLimiter::Slot> slot, Service& service,
           const std::shared_ptr<Loop>& loop);

}  // namespace qv::net
