#pragma once

#include <sys/socket.h>

#include <chrono>
#include <cstdint>
#include <string>
#include <string_view>

namespace qv {

// An IPv4 or IPv6 address with a port, as the system's socket calls take it.
struct SocketAddress {
    sockaddr_storage storage{};
    socklen_t length = 0;

    std::string text() const;  // "127.0.0.1:27960", "[::1]:27960"
};

// A literal address is taken as it is, a name is looked up and gives its first address. Throws
// Error "Failed to resolve address '{}': {}" or "DNS lookup for '{}' returned no addresses".
SocketAddress resolve_host_port(std::string_view host, std::uint16_t port);

// What the game server printed in answer to a command.
struct RconReply {
    std::string text;
    bool answered = false;  // false: the server stayed silent
};

// Sends commands to the game server's remote console over UDP. Any number of threads may send at
// once; each call has a socket of its own and lasts as long as the reply window.
class RconClient {
public:
    RconClient(SocketAddress address, std::string password,
               std::chrono::milliseconds reply_window = std::chrono::milliseconds(400));

    // Throws Error with the system's message when the exchange fails. Silence is no failure.
    RconReply send(std::string_view command) const;

    // The datagram that carries the command.
    std::string build_rcon_packet(std::string_view command) const;

private:
    SocketAddress address_;
    std::string password_;
    std::chrono::milliseconds reply_window_;
};

}  // namespace qv
