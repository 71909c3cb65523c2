#include "net/listen.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include <cerrno>
#include <optional>
#include <string>

#include "base/error.h"
#include "base/log.h"
#include "base/text.h"

namespace qv::net {
namespace {

struct Address {
    sockaddr_storage storage{};
    socklen_t length = 0;
};

std::optional<Address> parse(std::string_view text) {
    const auto colon = text.rfind(':');
    if (colon == std::string_view::npos) return std::nullopt;
    std::string host(text.substr(0, colon));
    const std::string_view digits = text.substr(colon + 1);
    const auto port = parse_number<std::uint16_t>(digits);
    if (!port || digits.starts_with('+')) return std::nullopt;

    Address address;
    if (host.starts_with('[') && host.ends_with(']')) {
        auto& ipv6 = reinterpret_cast<sockaddr_in6&>(address.storage);
        ipv6.sin6_family = AF_INET6;
        ipv6.sin6_port = htons(*port);
        address.length = sizeof(ipv6);
        host = host.substr(1, host.size() - 2);
        if (inet_pton(AF_INET6, host.c_str(), &ipv6.sin6_addr) != 1) return std::nullopt;
    } else {
        auto& ipv4 = reinterpret_cast<sockaddr_in&>(address.storage);
        ipv4.sin_family = AF_INET;
        ipv4.sin_port = htons(*port);
        address.length = sizeof(ipv4);
        if (inet_pton(AF_INET, host.c_str(), &ipv4.sin_addr) != 1) return std::nullopt;
    }
    return address;
}

// An IPv4 address becomes the IPv6 address that it is mapped to.
sockaddr_in6 as_ipv6(const Address& address) {
    if (address.storage.ss_family == AF_INET6) {
        return reinterpret_cast<const sockaddr_in6&>(address.storage);
    }
    const auto& ipv4 = reinterpret_cast<const sockaddr_in&>(address.storage);
    sockaddr_in6 mapped{};
    mapped.sin6_port = ipv4.sin_port;
    mapped.sin6_addr.s6_addr16[5] = 0xFFFF;
    mapped.sin6_addr.s6_addr32[3] = ipv4.sin_addr.s_addr;
    return mapped;
}

// "::" stands for every host, and "0.0.0.0" for every IPv4 host.
bool includes_host(const in6_addr& host, const in6_addr& other) {
    if (IN6_IS_ADDR_UNSPECIFIED(&host) || IN6_ARE_ADDR_EQUAL(&host, &other)) return true;
    return IN6_IS_ADDR_V4MAPPED(&host) && IN6_IS_ADDR_V4MAPPED(&other) && host.s6_addr32[3] == 0;
}

void check_errno(int result) {
    if (result < 0) throw Error("{}", system_error_text(errno));
}

}  // namespace

Descriptor bind_reuse(std::string_view text, AbsentAddress absent) {
    const auto address = parse(text);
    if (!address) throw Error("invalid socket address syntax");

    const int kind = SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC;
    Descriptor socket(::socket(address->storage.ss_family, kind, IPPROTO_TCP));
    check_errno(socket.get());
    const int yes = 1;
    check_errno(setsockopt(socket.get(), SOL_SOCKET, SO_REUSEADDR, &yes, sizeof(yes)));
    const auto* own = reinterpret_cast<const sockaddr*>(&address->storage);
    int result = bind(socket.get(), own, address->length);
    if (result < 0 && errno == EADDRNOTAVAIL && absent == AbsentAddress::await) {
        log::warn("This host does not have the address: waiting for it", {{"address", text}});
        check_errno(setsockopt(socket.get(), IPPROTO_IP, IP_FREEBIND, &yes, sizeof(yes)));
        result = bind(socket.get(), own, address->length);
    }
    check_errno(result);
    check_errno(listen(socket.get(), 1024));
    return socket;
}

bool addresses_overlap(std::string_view a, std::string_view b) {
    const auto parsed_a = parse(a);
    const auto parsed_b = parse(b);
    if (!parsed_a || !parsed_b) return false;
    const sockaddr_in6 first = as_ipv6(*parsed_a);
    const sockaddr_in6 second = as_ipv6(*parsed_b);
    if (first.sin6_port == 0 || first.sin6_port != second.sin6_port) return false;
    return includes_host(first.sin6_addr, second.sin6_addr) ||
           includes_host(second.sin6_addr, first.sin6_addr);
}

std::string address_text(std::string_view host, std::uint16_t port) {
    const bool lacks_brackets = host.find(':') != host.npos && !host.starts_with('[');
    return fmt::format("{}{}{}:{}", lacks_brackets ? "[" : "", host, lacks_brackets ? "]" : "",
                       port);
}

}  // namespace qv::net
