#pragma once

#include <chrono>
#include <string>
#include <string_view>

#include "base/descriptor.h"
#include "rcon/request.h"
#include "rcon/socket_address.h"

namespace qv {

// The datagram that carries a command.
std::string rcon_packet(std::string_view password, std::string_view command);

// One request datagram and its reply. Each exchange has its own socket, so that the replies of
// overlapping exchanges cannot mix. Never blocks.
class Exchange {
public:
    using Clock = std::chrono::steady_clock;

    // Sends the packet. Throws Error with the system's message.
    Exchange(const SocketAddress& server, std::string_view packet, const RconTiming& timing,
             bool reads_reply);

    // Reads the datagrams that have arrived and returns whether the exchange is over. Throws Error
    // when receiving fails before the first datagram.
    bool receive();

    // receive() is due when the descriptor is readable or the deadline has passed.
    int descriptor() const { return socket_.get(); }
    Clock::time_point deadline() const { return deadline_; }

    bool answered() const { return answered_; }
    // The text of the datagrams as valid UTF-8.
    std::string reply() const;

private:
    void append(std::string_view datagram);

    Descriptor socket_;
    std::chrono::milliseconds reply_window_;
    Clock::time_point sent_;
    Clock::time_point deadline_;
    bool answered_ = false;
    std::string bytes_;
};

}  // namespace qv
