#include "rcon/rcon_client.h"

#include <arpa/inet.h>
#include <fmt/format.h>
#include <netdb.h>
#include <netinet/in.h>
#include <poll.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstring>
#include <memory>
#include <utility>

#include "base/descriptor.h"
#include "base/error.h"
#include "base/log.h"
#include "base/text.h"
#include "rcon/variables.h"

namespace qv {

namespace {

using Clock = std::chrono::steady_clock;

constexpr std::string_view mark = "\xff\xff\xff\xff";
constexpr std::size_t reply_header_size = 10;  // the mark, "print" and a line feed
constexpr std::size_t largest_datagram = 65536;

// Where a peer that never stops sending is cut off. The longest lists of maps take some 100 KB.
constexpr std::size_t largest_reply = 1024 * 1024;
constexpr std::chrono::milliseconds overtime{500};

// A UDP socket that is connected to one peer.
class Socket {
public:
    explicit Socket(const SocketAddress& peer)
        : socket_(::socket(peer.storage.ss_family, SOCK_DGRAM | SOCK_CLOEXEC, 0)) {
        const auto* address = reinterpret_cast<const sockaddr*>(&peer.storage);
        if (!socket_ || ::connect(socket_.get(), address, peer.length) != 0) {
            throw Error(system_error_text(errno));
        }
    }

    void send(std::string_view datagram) {
        if (::send(socket_.get(), datagram.data(), datagram.size(), 0) < 0) {
            throw Error(system_error_text(errno));
        }
    }

    // The next datagram; nothing when none came before the deadline.
    std::optional<std::string_view> receive(Clock::time_point deadline) {
        while (true) {
            const auto left = std::max(deadline - Clock::now(), Clock::duration::zero());
            const auto seconds = std::chrono::duration_cast<std::chrono::seconds>(left);
            const timespec wait{seconds.count(), (left - seconds).count()};
            pollfd readable{socket_.get(), POLLIN, 0};
            const int ready = ::ppoll(&readable, 1, &wait, nullptr);
            if (ready == 0) return std::nullopt;
            const ssize_t size =
                ready < 0 ? -1 : ::recv(socket_.get(), buffer_.get(), largest_datagram, 0);
            if (size >= 0) return std::string_view(buffer_.get(), size);
            if (errno != EINTR) throw Error(system_error_text(errno));
        }
    }

private:
    Descriptor socket_;
    std::unique_ptr<char[]> buffer_ = std::make_unique_for_overwrite<char[]>(largest_datagram);
};

std::string_view without_header(std::string_view datagram) {
    if (datagram.size() >= reply_header_size && datagram.starts_with(mark)) {
        datagram.remove_prefix(reply_header_size);
    }
    return datagram;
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
    const std::string asked = fmt::format("{}:{}", host, port);
    if (host.starts_with('[') && host.ends_with(']')) host = host.substr(1, host.size() - 2);

    addrinfo hints{};
    hints.ai_socktype = SOCK_DGRAM;
    hints.ai_flags = AI_NUMERICSERV;
    addrinfo* found = nullptr;
    const int error =
        ::getaddrinfo(std::string(host).c_str(), std::to_string(port).c_str(), &hints, &found);
    if (error != 0) {
        throw Error("Failed to resolve address '{}': {}", asked,
                    error == EAI_SYSTEM ? system_error_text(errno) : ::gai_strerror(error));
    }
    const std::unique_ptr<addrinfo, decltype(&::freeaddrinfo)> addresses(found, ::freeaddrinfo);
    if (!addresses) throw Error("DNS lookup for '{}' returned no addresses", asked);

    SocketAddress address;
    std::memcpy(&address.storage, addresses->ai_addr, addresses->ai_addrlen);
    address.length = addresses->ai_addrlen;
    return address;
}

RconClient::RconClient(SocketAddress address, std::string password,
                       std::chrono::milliseconds reply_window)
    : address_(address), password_(std::move(password)), reply_window_(reply_window) {}

std::string RconClient::build_rcon_packet(std::string_view command) const {
    return fmt::format("{}rcon \"{}\" {}\n", mark, password_, command);
}

RconReply RconClient::send(std::string_view command) const {
    Socket socket(address_);
    socket.send(build_rcon_packet(command));

    // Nothing in an answer marks its end, so the whole window is listened to. What has come by then
    // counts, even when it is read later.
    const auto deadline = Clock::now() + reply_window_;
    RconReply reply;
    try {
        while (reply.text.size() < largest_reply && Clock::now() < deadline + overtime) {
            const auto datagram = socket.receive(deadline);
            if (!datagram) break;
            reply.answered = true;
            reply.text += without_header(*datagram);
        }
    } catch (const Error& error) {
        log::error("RCON recv error", {{"error", error.what()}});
        if (!reply.answered) throw;
    }
    if (!reply.answered) {
        log::debug("RCON response timeout (may be normal for write commands)",
                   {{"command", without_secrets(command)}});
    }
    // Only now: a character may have been cut in two by the end of a datagram.
    reply.text = repair_utf8(reply.text);
    return reply;
}

}  // namespace qv
