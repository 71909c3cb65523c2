#pragma once

#include <chrono>
#include <cstdint>
#include <mutex>
#include <optional>
#include <stop_token>

#include "base/latest.h"
#include "config/config.h"
#include "sync/client/master_http.h"

namespace qv::sync {

// The time from one registration until the master is lost.
struct Connection {
    std::int64_t server_id;
    std::uint64_t serial;  // never 0, and different for each connection
};

// The HTTPS client for the master's internal API, and whether the bot is registered there.
// Thread-safe.
class MasterLink : public MasterHttp {
public:
    MasterLink(const ClientSection& settings, std::chrono::milliseconds timeout);

    std::optional<Connection> connection() const;
    // nullopt after a stop request.
    std::optional<Connection> wait_for_connection(const std::stop_token& stop) const;
    // Waits for that long; false when the connection ended or a stop was requested first.
    bool stays_connected(const Connection& connection, std::chrono::nanoseconds wait,
                         const std::stop_token& stop) const;

    Connection set_connected(std::int64_t server_id);
    // Does nothing when that connection has ended already.
    void set_lost(const Connection& connection);

private:
    Latest<std::optional<std::int64_t>> server_id_{std::nullopt};
    std::mutex transition_;  // serializes the writers of server_id_
};

}  // namespace qv::sync
