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
        std::vector<std::shared_ptr<Connection>> chosen;
        {
            std::lock_guard lock(mutex_);
            for (const auto& [address, connection] : connections_) {
                auto held = connection.lock();
                if (held && condition(*held)) chosen.push_back(std::move(held));
            }
        }
        for (const auto& connection : chosen) connection->shut_down();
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
void serve(TcpSocket socket, Service& service, const std::shared_ptr<Loop>& loop);

}  // namespace qv::net
