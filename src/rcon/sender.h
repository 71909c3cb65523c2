#pragma once

#include <chrono>
#include <condition_variable>
#include <cstddef>
#include <cstdint>
#include <list>
#include <memory>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>
#include <thread>

#include "base/descriptor.h"
#include "base/guarded.h"
#include "rcon/command_queue.h"
#include "rcon/exchange.h"

namespace qv {

// The thread behind RconClient. It sends the queued commands at the pace that the server accepts
// and collects their replies, whose windows overlap. Thread-safe.
class RconSender {
public:
    RconSender(SocketAddress server, std::string password, RconTiming timing);
    // Cancels the requests that are not complete.
    ~RconSender();

    const std::string& password() const { return password_; }

    // Never blocks.
    void submit(RconRequest request);
    // See RconClient.
    void discard_messages(std::uint64_t recipient, std::uint64_t except_batch);
    bool flush(Priority lowest, std::chrono::milliseconds timeout);
    void resolve_again() const;

private:
    using Clock = Exchange::Clock;
    struct InFlight {
        RconRequest request;
        Exchange exchange;
    };

    void run(const std::stop_token& stop);
    void wake();
    void wait_for_work();
    void send_next();
    bool receive(InFlight& sent);
    void finish(RconRequest request, RconResult result);
    void check_password(const Exchange& exchange);
    void log_dropped(const RconRequest& request);

    const std::shared_ptr<Guarded<SocketAddress>> server_;
    const std::string password_;
    const RconTiming timing_;
    const Descriptor wake_event_;

    std::mutex mutex_;  // guards the members down to next_drop_log_
    std::condition_variable finished_;
    CommandQueue queue_;
    std::size_t active_ = 0;  // taken from the queue and not finished
    std::size_t dropped_ = 0;
    Clock::time_point next_drop_log_;

    // Used by the sender thread only.
    std::list<InFlight> in_flight_;
    Clock::time_point next_send_;
    std::string rejection_;  // the latest reply, if it rejected the password
    Clock::time_point rejection_expiry_;
    Clock::time_point next_rejection_log_;

    std::jthread thread_;
};

}  // namespace qv
