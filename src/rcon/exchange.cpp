#include "rcon/exchange.h"

#include <fmt/format.h>
#include <sys/socket.h>

#include <array>
#include <cerrno>

#include "base/error.h"
#include "base/log.h"
#include "base/text.h"

namespace qv {
namespace {

constexpr std::string_view packet_prefix = "\xff\xff\xff\xff";
constexpr std::size_t reply_header_size = 10;  // the prefix, "print" and a line feed
constexpr std::size_t max_datagram_size = 65536;

// Bounds for a peer that never stops sending. The longest map lists are about 100 KB.
constexpr std::size_t max_reply_size = 1024 * 1024;
constexpr int max_datagrams_per_call = 1024;

// The server copies a chat text, after a prefix from its configuration, into 1,024 bytes without a
// check. Players cannot read texts of this length anyway.
constexpr std::size_t max_chat_command_size = 300;

bool is_chat_command(std::string_view command) {
    command = trim(command);
    const std::string_view name = command.substr(0, command.find_first_of(" \t"));
    return equal_ignoring_ascii_case(name, "say") || equal_ignoring_ascii_case(name, "tell");
}

}  // namespace

std::string rcon_packet(std::string_view password, std::string_view command) {
    if (is_chat_command(command)) command = command.substr(0, max_chat_command_size);
    return fmt::format("{}rcon \"{}\" {}\n", packet_prefix, password, command);
}

Exchange::Exchange(const SocketAddress& server, std::string_view packet, const RconTiming& timing,
                   bool reads_reply)
    : socket_(::socket(server.storage.ss_family, SOCK_DGRAM | SOCK_CLOEXEC, 0)),
      reply_window_(reads_reply ? timing.reply_window : std::chrono::milliseconds::zero()) {
    const auto* address = reinterpret_cast<const sockaddr*>(&server.storage);
    if (!socket_ || ::connect(socket_.get(), address, server.length) != 0 ||
        ::send(socket_.get(), packet.data(), packet.size(), 0) < 0) {
        throw Error(system_error_text(errno));
    }
    sent_ = Clock::now();
    deadline_ = sent_ + timing.silence_timeout;
}

bool Exchange::receive() {
    std::array<char, max_datagram_size> buffer;
    for (int count = 0; count < max_datagrams_per_call; ++count) {
        const ssize_t size = ::recv(socket_.get(), buffer.data(), buffer.size(), MSG_DONTWAIT);
        if (size < 0 && (errno == EAGAIN || errno == EINTR)) break;
        if (size < 0) {
            const std::string error = system_error_text(errno);
            log::error("RCON recv error", {{"error", error}});
            if (!answered_) throw Error(error);
            return true;
        }
        append({buffer.data(), static_cast<std::size_t>(size)});
        if (bytes_.size() >= max_reply_size) return true;
    }
    return Clock::now() >= deadline_;
}

void Exchange::append(std::string_view datagram) {
    if (!answered_) {
        answered_ = true;
        // A reply that starts after the window gets a window of its own.
        const auto now = Clock::now();
        deadline_ = (now < sent_ + reply_window_ ? sent_ : now) + reply_window_;
    }
    if (datagram.size() >= reply_header_size && datagram.starts_with(packet_prefix)) {
        datagram.remove_prefix(reply_header_size);
    }
    bytes_ += datagram;
}

// Decoded as a whole, because a datagram may end inside a character.
std::string Exchange::reply() const {
    return repair_utf8(bytes_);
}

}  // namespace qv
