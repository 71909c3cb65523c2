#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "net/http.h"
#include "net/tls.h"

namespace qv::net {

struct ServerOptions {
    std::string name;                  // of its threads, at most 10 bytes
    std::string address;               // see bind_reuse(); port 0 picks a free port
    std::optional<TlsFiles> tls = {};  // requires a client certificate
    std::size_t body_limit = 2 * 1024 * 1024;
    // Over one of these three limits, the address that uses most loses its longest-waiting
    // connection.
    std::size_t connection_limit = 4096;  // lowered to a share of the process's descriptor limit
    std::size_t handshake_limit = 256;    // of unfinished TLS handshakes
    std::size_t buffer_limit = 256 * 1024 * 1024;          // of all large request bodies together
    std::size_t workers = 256;                             // handlers that run or wait at once
    std::chrono::seconds idle = std::chrono::seconds(75);  // limit for a request's headers
    std::chrono::seconds transfer = std::chrono::seconds(60);  // for a body or a response
    // A silent websocket peer is pinged after half of this time and dropped after all of it.
    std::chrono::milliseconds websocket_idle = std::chrono::seconds(40);
    std::size_t websocket_message_limit = 64 * 1024;  // of a received message
};

// Raises the soft descriptor limit, usually 1024, to the hard one and returns the limit in effect.
// Every HttpServer does so.
std::size_t raise_descriptor_limit();

// An HTTP/1.1 server; with TLS it also speaks HTTP/2 to clients that open with its preface.
// Handlers run on worker threads and may block; a handler runs to completion even if the client
// disconnects. An exception from a handler is logged and answered with status 500.
class HttpServer {
public:
    using Handler = std::function<Response(const Request&)>;

    // Starts listening. Throws Error for invalid certificates or an unusable address.
    HttpServer(ServerOptions options, Handler handler);
    // Closes every connection, asks the running handlers to stop and waits for them.
    ~HttpServer();
    HttpServer(const HttpServer&) = delete;
    HttpServer& operator=(const HttpServer&) = delete;

    std::uint16_t port() const;

private:
    struct Running;
    std::unique_ptr<Running> running_;
};

}  // namespace qv::net
