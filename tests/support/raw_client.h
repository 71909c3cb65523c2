#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/descriptor.h"

namespace qv::test {

// A raw TCP client, for requests that no real client would send.
class RawClient {
public:
    // Connects to a local port from one of the loopback addresses. Throws Error.
    explicit RawClient(std::uint16_t port, std::string_view source_address = "127.0.0.1");

    // False when the server has closed the connection.
    bool send(std::string_view bytes);

    // Consumes and returns the input up to and including the text. On timeout or close, returns all
    // input so far.
    std::string read_to(std::string_view text,
                        std::chrono::milliseconds timeout = std::chrono::seconds(10));
    std::string read_all() { return read_to({}); }

    // Turns the connection into a websocket; false when the server refuses.
    bool upgrade(std::string_view path);
    // The next text frame; nullopt on timeout or close.
    std::optional<std::string> frame(std::chrono::milliseconds timeout = std::chrono::seconds(10));

private:
    bool receive(std::chrono::steady_clock::time_point deadline);

    Descriptor socket_;
    std::string received_;
};

}  // namespace qv::test
