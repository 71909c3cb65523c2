#include "support/raw_client.h"

#include <arpa/inet.h>
#include <fmt/format.h>
#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>

#include <cerrno>

#include "base/error.h"

namespace qv::test {

using Clock = std::chrono::steady_clock;

RawClient::RawClient(std::uint16_t port, std::string_view source_address)
    : socket_(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = inet_addr(std::string(source_address).c_str());
    if (bind(socket_.get(), reinterpret_cast<const sockaddr*>(&address), sizeof(address)) != 0) {
        throw Error("cannot bind to {}: {}", source_address, system_error_text(errno));
    }
    address.sin_port = htons(port);
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    if (connect(socket_.get(), reinterpret_cast<const sockaddr*>(&address), sizeof(address)) != 0) {
        throw Error("cannot connect to port {}: {}", port, system_error_text(errno));
    }
}

bool RawClient::send(std::string_view bytes) {
    while (!bytes.empty()) {
        const ssize_t sent = ::send(socket_.get(), bytes.data(), bytes.size(), MSG_NOSIGNAL);
        if (sent < 0) return false;
        bytes.remove_prefix(static_cast<std::size_t>(sent));
    }
    return true;
}

// Reads the available input. False on timeout or end of stream.
bool RawClient::receive(Clock::time_point deadline) {
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(deadline - Clock::now());
    pollfd waiting{socket_.get(), POLLIN, 0};
    if (left.count() < 0 || poll(&waiting, 1, static_cast<int>(left.count())) != 1) return false;
    char bytes[16 * 1024];
    const ssize_t count = recv(socket_.get(), bytes, sizeof(bytes), 0);
    if (count <= 0) return false;
    received_.append(bytes, static_cast<std::size_t>(count));
    return true;
}

std::string RawClient::read_to(std::string_view text, std::chrono::milliseconds timeout) {
    const auto deadline = Clock::now() + timeout;
    while (text.empty() || received_.find(text) == std::string::npos) {
        if (!receive(deadline)) return std::exchange(received_, {});
    }
    const std::size_t end = received_.find(text) + text.size();
    std::string result = received_.substr(0, end);
    received_.erase(0, end);
    return result;
}

bool RawClient::upgrade(std::string_view path) {
    send(
        fmt::format("GET {} HTTP/1.1\r\nHost: localhost\r\nConnection: upgrade\r\n"
                    "Upgrade: websocket\r\nSec-WebSocket-Version: 13\r\n"
                    "Sec-WebSocket-Key: cXVvcnZhbmUtdGVzdC1rZQ==\r\n\r\n",
                    path));
    return read_to("\r\n\r\n").starts_with("HTTP/1.1 101 ");
}

std::optional<std::string> RawClient::frame(std::chrono::milliseconds timeout) {
    const auto deadline = Clock::now() + timeout;
    const auto have = [&](std::size_t count) {
        while (received_.size() < count) {
            if (!receive(deadline)) return false;
        }
        return true;
    };
    const auto number = [&](std::size_t at, std::size_t bytes) {
        std::size_t value = 0;
        for (; bytes > 0; --bytes) value = value << 8 | static_cast<unsigned char>(received_[at++]);
        return value;
    };
    if (!have(2)) return std::nullopt;
    const std::size_t marker = number(1, 1);  // a server's frames carry no mask
    const std::size_t length_bytes = marker == 127 ? 8 : marker == 126 ? 2 : 0;
    const std::size_t head = 2 + length_bytes;
    if (!have(head)) return std::nullopt;
    const std::size_t length = length_bytes == 0 ? marker : number(2, length_bytes);
    if (!have(head + length)) return std::nullopt;

    constexpr unsigned char whole_text = 0x81;
    const bool is_text = static_cast<unsigned char>(received_[0]) == whole_text;
    std::string text = received_.substr(head, length);
    received_.erase(0, head + length);
    return is_text ? std::optional(std::move(text)) : std::nullopt;
}

}  // namespace qv::test
