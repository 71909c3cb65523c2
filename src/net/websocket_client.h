#pragma once

#include <chrono>
#include <cstddef>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>

#include "net/http_client.h"
#include "net/tls.h"

namespace qv::net {

struct WebSocketOptions {
    TlsFiles tls;
    std::chrono::milliseconds timeout = std::chrono::seconds(10);  // to connect, and for one send
    // A silent server is pinged after half of this time, and counts as gone after all of it.
    std::chrono::milliseconds idle = std::chrono::seconds(40);
    std::size_t message_limit = 8 * 1024 * 1024;
};

// A blocking websocket client with mutual TLS, for one thread at a time. Pings are answered only
// during receive(), so that is where its thread should wait. After an HttpError the connection is
// closed for good.
class WebSocketClient {
public:
    // Connects to "https://host:port/path". Throws Error for an unusable URL or TLS file, and
    // HttpError when the connection fails or a stop is requested.
    WebSocketClient(const std::string& url, const WebSocketOptions& options,
                    const std::stop_token& stop = {});
    ~WebSocketClient();
    WebSocketClient(const WebSocketClient&) = delete;
    WebSocketClient& operator=(const WebSocketClient&) = delete;

    // Writes one text message. Throws HttpError, also on a stop request.
    void send(std::string_view text, const std::stop_token& stop = {});

    // The next text message; binary messages are skipped. nullopt when the wait has passed or a
    // stop is requested. Throws HttpError when the connection has ended.
    std::optional<std::string> receive(std::chrono::nanoseconds wait,
                                       const std::stop_token& stop = {});

    // Whether the server has closed or reset the connection. receive() still returns the messages
    // that arrived before that.
    bool is_closed_by_server() const;

private:
    class Session;
    std::unique_ptr<Session> session_;
};

}  // namespace qv::net
