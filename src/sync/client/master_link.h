#pragma once

#include <chrono>
#include <cstdint>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>

#include "base/latest.h"
#include "config/config.h"
#include "net/http_client.h"
#include "net/tls.h"

namespace qv::sync {

// The time from one registration until the master is lost.
struct Connection {
    std::int64_t server_id;
    std::uint64_t serial;  // never 0, and different for each connection
};

// The HTTPS client for the master's internal API, and whether the bot is registered there.
// Thread-safe.
class MasterLink {
public:
    MasterLink(const ClientSection& settings, std::chrono::milliseconds timeout);

    const net::TlsFiles& tls_files() const { return tls_files_; }
    // `path` follows "/internal/".
    std::string url(std::string_view path) const;

    // These throw net::HttpError when no response arrives.
    net::HttpResponse get(std::string_view path, const std::stop_token& stop = {}) const;
    net::HttpResponse post(std::string_view path, std::string_view json,
                           const std::stop_token& stop = {}) const;
    // As post(), but a 5xx status also counts as a lost master and throws.
    net::HttpResponse deliver(std::string_view path, std::string_view json,
                              const std::stop_token& stop = {}) const;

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
    const std::string base_url_;
    const net::TlsFiles tls_files_;
    const net::HttpClient http_;
    Latest<std::optional<std::int64_t>> server_id_{std::nullopt};
    std::mutex transition_;  // serializes the writers of server_id_
};

}  // namespace qv::sync
