#include "rcon/socket_address.h"

#include <arpa/inet.h>
#include <fmt/format.h>
#include <netdb.h>
#include <netinet/in.h>

#include <array>
#include <cerrno>
#include <cstring>
#include <memory>

#include "base/descriptor.h"
#include "base/error.h"

namespace qv {
namespace {

bool is_reachable_ipv4(const addrinfo& address) {
    if (address.ai_family != AF_INET) return false;
    const Descriptor socket(::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    return ::connect(socket.get(), address.ai_addr, address.ai_addrlen) == 0;
}

}  // namespace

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

    const addrinfo* chosen = addresses.get();
    while (chosen && !is_reachable_ipv4(*chosen)) chosen = chosen->ai_next;
    if (!chosen) chosen = addresses.get();
    SocketAddress address{.length = chosen->ai_addrlen, .host = std::string(host), .port = port};
    std::memcpy(&address.storage, chosen->ai_addr, chosen->ai_addrlen);
    // Debian's address for the host's own name. The game answers from 127.0.0.1.
    auto& ipv4 = reinterpret_cast<sockaddr_in&>(address.storage);
    if (address.text().starts_with("127.0.1.1:")) ipv4.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    return address;
}

}  // namespace qv
