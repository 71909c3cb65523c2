#pragma once

#include <sys/socket.h>

#include <cstdint>
#include <string>
#include <string_view>

namespace qv {

// An IPv4 or IPv6 address with a port, in the form that the socket calls take.
struct SocketAddress {
    sockaddr_storage storage{};
    socklen_t length = 0;
    std::string host;  // the literal or name that it comes from
    std::uint16_t port = 0;

    std::string text() const;  // "127.0.0.1:27960", "[::1]:27960"
};

// Parses a literal address, or resolves a host name: to its first IPv4 address with a route,
// because the game listens on IPv4 only, or else to its first address. Throws Error "Failed to
// resolve address '{}': {}" or "DNS lookup for '{}' returned no addresses".
SocketAddress resolve_host_port(std::string_view host, std::uint16_t port);

}  // namespace qv
