#include "rcon/socket_address.h"

#include <arpa/inet.h>
#include <fmt/format.h>
#include <netdb.h>
#include <netinet/in.h>

#include <array>
#include <cerrno>
#include <cstring>
#include <memory>

#include "base/error.h"

namespace qv {

std::string SocketAddress::text() const {
    std::array<char, INET6_ADDRSTRLEN> host{};
    if (storage.ss_family == AF_INET6) {
        const auto& address = reinterpret_cast<const sockaddr_in6&>(storage);
        inet_ntop(AF_INET6, &address.sin6_addr, host.data(), host.size());
        return fmt::format("[{}]:{}", host.data(), ntohs(address.sin6_port));
    }
    const auto& address = reinterpret_cast<const sockaddr_in&>(storage);
    inet_ntop(AF_INET, &address.sin_addr, host.data(), host.size());
    return fmt::format("{}:{}", host.data(), ntohs(address.sin_port));
}

SocketAddress resolve_host_port(std::string_view host, std::uint16_t port) {
    const std::string endpoint = fmt::format("{}:{}", host, port);
    if (host.starts_with('[') && host.ends_with(']')) host = host.substr(1, host.size() - 2);

    addrinfo hints{};
    hints.ai_socktype = SOCK_DGRAM;
    hints.ai_flags = AI_NUMERICSERV;
    addrinfo* found = nullptr;
    const int error =
        ::getaddrinfo(std::string(host).c_str(), std::to_string(port).c_str(), &hints, &found);
    if (error != 0) {
        throw Error("Failed to resolve address '{}': {}", endpoint,
                    error == EAI_SYSTEM ? system_error_text(errno) : ::gai_strerror(error));
    }
    const std::unique_ptr<addrinfo, decltype(&::freeaddrinfo)> addresses(found, ::freeaddrinfo);
    if (!addresses) throw Error("DNS lookup for '{}' returned no addresses", endpoint);

    SocketAddress address;
    std::memcpy(&address.storage, addresses->ai_addr, addresses->ai_addrlen);
    address.length = addresses->ai_addrlen;
    return address;
}

}  // namespace qv
