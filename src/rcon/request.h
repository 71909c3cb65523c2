#pragma once

#include <chrono>
#include <cstdint>
#include <exception>
#include <functional>
#include <string>

#include "base/error.h"

namespace qv {

// The game server accepts five commands a second. Waiting commands are sent highest priority first,
// and in submission order within a priority.
enum class Priority : std::uint8_t {
    poll,          // yields to all others, but only a few times in a row
    announcement,  // also replies to players who are not admins
    normal,        // map settings and other console commands of plugins
    interactive,   // someone is waiting: an admin, a web request, the event thread
    mute,          // "!muteall" sends one for each player, which must not delay a kick
    penalty,
};

// What became of a command.
enum class Delivery : std::uint8_t {
    queued,      // the caller did not wait for the outcome
    answered,    // the server acknowledged it
    unanswered,  // sent, but the server stayed silent
    cancelled,   // not sent, usually because the player has left their slot
};

// How a command is queued. The defaults suit a caller that waits for the outcome.
struct SendOptions {
    Priority priority = Priority::interactive;
    // False: the call returns at once, errors are only logged, and a full queue may drop the
    // command unless it is a mute or a penalty.
    bool wait = true;
    // Commands of one batch keep their order: a command raises the earlier ones to its own
    // priority. 0 is no batch.
    std::uint64_t batch = 0;
    // Identifies the reader of a private message for RconClient::discard_messages(). 0 is nobody.
    std::uint64_t recipient = 0;

    // Both must not block, and must own whatever they use. They run on the sender thread, except
    // that on_done runs on the thread that drops or discards the command.
    // Checked just before each attempt. False cancels the command; one that has been sent already
    // then counts as answered.
    std::function<bool()> precondition = {};
    // Gets the outcome, unless the exchange fails.
    std::function<void(Delivery)> on_done = {};
};

struct RconTiming {
    // How long a reply is collected: nothing in it marks its end.
    std::chrono::milliseconds reply_window{400};
    // How long the first datagram may take before the server counts as silent.
    std::chrono::milliseconds silence_timeout{400};
    // The server ignores a command that arrives within 180 ms of the previous one.
    std::chrono::milliseconds command_interval{200};
};

// The server rejected the RCON password, or has none set.
class RconPasswordError : public Error {
public:
    explicit RconPasswordError(std::string reply);

    // The server's own text.
    const std::string& reply() const { return reply_; }

private:
    std::string reply_;
};

struct RconResult {
    Delivery delivery = Delivery::cancelled;
    std::string reply = {};
    std::exception_ptr error = {};  // set when the exchange failed
};

// A command on its way through the queue and the sender.
struct RconRequest {
    std::string command;
    SendOptions options = {};
    bool reads_reply = false;  // false: the first datagram completes the request
    int retries = 0;           // further attempts after silence
    bool is_repeated = false;  // the previous attempt got no answer
    std::function<void(RconResult)> complete = {};  // called exactly once
};

}  // namespace qv
