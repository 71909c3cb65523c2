#include "net/listen.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include <cerrno>
#include <optional>
#include <string>

#include "base/error.h"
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

void check_errno(int result) {
    if (result < 0) throw Error("{}", system_error_text(errno));
}

}  // namespace

Descriptor bind_reuse(std::string_view text) {
    const auto address = parse(text);
    if (!address) throw Error("invalid socket address syntax");

    const int kind = SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC;
    Descriptor socket(::socket(address->storage.ss_family, kind, IPPROTO_TCP));
    check_errno(socket.get());
    const int yes = 1;
    check_errno(setsockopt(socket.get(), SOL_SOCKET, SO_REUSEADDR, &yes, sizeof(yes)));
    check_errno(
        bind(socket.get(), reinterpret_cast<const sockaddr*>(&address->storage), address->length));
    check_errno(listen(socket.get(), 1024));
    return socket;
}

std::string address_text(std::string_view host, std::uint16_t port) {
    const bool lacks_brackets = host.find(':') != host.npos && !host.starts_with('[');
    return fmt::format("{}{}{}:{}", lacks_brackets ? "[" : "", host, lacks_brackets ? "]" : "",
                       port);
}

}  // namespace qv::net
