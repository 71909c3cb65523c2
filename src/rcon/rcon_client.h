#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "rcon/request.h"
#include "rcon/socket_address.h"

namespace qv {

class RconSender;

struct RconReply {
    std::string text;
    bool answered = false;  // false: the server stayed silent
};

// Whether a command is sent once more after silence.
enum class Retry : bool { never, once };

// The game server's remote console, over UDP. Commands go through one priority queue and are sent
// 200 ms apart, because the server ignores faster ones. Copies share that queue: a process creates
// one client per server and copies it. Thread-safe.
//
// A call that waits throws RconPasswordError when the server rejects the password, and Error with
// the system's message when the exchange fails. Silence is not an error.
class RconClient {
public:
    RconClient(SocketAddress address, std::string password, RconTiming timing = {});

    // Sends any command and collects its reply; always waits. After silence it is sent once more if
    // is_repeatable() says so.
    RconReply send(std::string_view command, SendOptions options = {}) const;
    // As send(), for a command without side effects, such as a variable name: always repeatable.
    RconReply query(std::string_view command, SendOptions options = {}) const;
    // Sends a command whose reply is not read. A caller that waits does so only until the server
    // acknowledges it.
    Delivery execute(std::string_view command, SendOptions options = {},
                     Retry retry = Retry::never) const;

    // Cancels the queued private messages for a recipient, except those of the batch.
    void discard_messages(std::uint64_t recipient, std::uint64_t except_batch) const;
    // Waits until no command is in flight and none of at least that priority is queued. False when
    // the timeout passes first.
    bool flush(Priority lowest, std::chrono::milliseconds timeout) const;
    // For a silent server, whose name may have a new address. Returns at once.
    void resolve_again() const;

    // The datagram that carries the command.
    std::string build_rcon_packet(std::string_view command) const;

private:
    RconReply read_reply(std::string_view command, SendOptions options, Retry retry) const;
    RconResult submit(RconRequest request) const;

    std::shared_ptr<RconSender> sender_;
};

// Whether sending the command twice is harmless: a known query, or a `set`.
bool is_repeatable(std::string_view command);

}  // namespace qv
