#pragma once

#include <atomic>
#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/post.hpp>
#include <boost/asio/ssl/context.hpp>
#include <chrono>
#include <memory>
#include <mutex>
#include <optional>
#include <stop_token>
#include <unordered_map>
#include <vector>

#include "base/log.h"
#include "net/connection_limiter.h"
#include "net/http_server.h"
#include "net/worker_pool.h"

// The inside of the HTTP server; only its own sources include this.
namespace qv::net {

namespace asio = boost::asio;
using tcp = asio::ip::tcp;
using TcpSocket = asio::basic_stream_socket<tcp, asio::io_context::executor_type>;

// What its loop closes when it takes too long or when the server ends.
class Connection {
public:
    virtual ~Connection() = default;
    // On the loop's thread.
    virtual void shut_down() = 0;

    // An upgraded connection passes its slot on to its websocket.
    std::unique_ptr<ConnectionLimiter::Slot> slot;

    bool is_overdue() const { return Clock::now().time_since_epoch() > deadline_.load(); }

protected:
    using Clock = std::chrono::steady_clock;

    void must_end_within(std::chrono::seconds time) {
        deadline_ = Clock::now().time_since_epoch() + time;
    }
    void clear_deadline() { deadline_ = Clock::duration::max(); }

private:
    std::atomic<Clock::duration> deadline_ = Clock::duration::max();
};

// The connections that one I/O thread serves. A connection keeps its loop alive.
class Loop {
public:
    asio::io_context context{1};

    // Runs handlers until no work is left. An exception ends only the handler that threw it.
    void run() {
        while (!context.stopped()) {
            try {
                context.run();
            } catch (const std::exception& error) {
                log::error("Connection handler failed", {{"error", error.what()}});
            }
        }
    }

    void add(const std::shared_ptr<Connection>& connection) {
        std::lock_guard lock(mutex_);
        connections_.emplace(connection.get(), connection);
    }

    void remove(Connection* connection) {
        std::lock_guard lock(mutex_);
        connections_.erase(connection);
    }

    // On the loop's thread.
    void close_overdue() {
        close_if([](const Connection& connection) { return connection.is_overdue(); });
    }
    void close_all() {
        close_if([](const Connection&) { return true; });
    }

private:
    template <class Condition>
    void close_if(Condition condition) {
        // No reference may be dropped under the mutex: a connection's destructor calls remove().
        std::vector<std::weak_ptr<Connection>> snapshot;
        {
            std::lock_guard lock(mutex_);
            for (const auto& [address, connection] : connections_) snapshot.push_back(connection);
        }
        for (const auto& entry : snapshot) {
            const auto connection = entry.lock();
            if (connection && condition(*connection)) connection->shut_down();
        }
    }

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
void serve(TcpSocket socket, std::unique_ptr<ConnectionLimiter::Slot> slot, Service& service,
           const std::shared_ptr<Loop>& loop);

}  // namespace qv::net
