#include "rcon/sender.h"

#include <poll.h>
#include <sys/eventfd.h>

#include <algorithm>
#include <cerrno>
#include <exception>
#include <utility>
#include <vector>

#include "base/log.h"
#include "base/text.h"
#include "base/thread.h"
#include "rcon/variables.h"

namespace qv {
namespace {

using namespace std::chrono_literals;

constexpr auto drop_log_interval = 10s;
constexpr auto rejection_log_interval = 1min;
// The server answers a wrong password at most every 600 ms, so silence soon after a rejection is
// another rejection.
constexpr auto rejection_lifetime = 2s;

bool rejects_password(std::string_view reply) {
    reply = trim(reply);
    return reply == "Bad rconpassword." || reply == "No rconpassword set on the server.";
}

}  // namespace

RconSender::RconSender(SocketAddress server, std::string password, RconTiming timing)
    : server_(std::make_shared<Guarded<SocketAddress>>(std::move(server))),
      password_(std::move(password)),
      timing_(timing),
      wake_event_(::eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {
    if (!wake_event_) throw Error(system_error_text(errno));
    thread_ = start_thread("rcon", [this](const std::stop_token& stop) { run(stop); });
}

RconSender::~RconSender() {
    thread_.request_stop();
    thread_.join();
    for (InFlight& sent : in_flight_) sent.request.complete({});
    while (!queue_.empty()) queue_.pop().complete({});
}

void RconSender::submit(RconRequest request) {
    std::unique_lock lock(mutex_);
    const std::optional<RconRequest> dropped = queue_.push(std::move(request));
    if (dropped) log_dropped(*dropped);
    lock.unlock();
    wake();
    if (dropped) dropped->complete({});
}

void RconSender::log_dropped(const RconRequest& request) {
    ++dropped_;
    if (Clock::now() < next_drop_log_) return;
    next_drop_log_ = Clock::now() + drop_log_interval;
    log::warn("RCON queue full, command dropped", {{"command", without_secrets(request.command)},
                                                   {"dropped", std::exchange(dropped_, 0)}});
}

void RconSender::discard_messages(std::uint64_t recipient, std::uint64_t except_batch) {
    std::unique_lock lock(mutex_);
    const std::vector<RconRequest> removed = queue_.remove_messages(recipient, except_batch);
    lock.unlock();
    finished_.notify_all();
    for (const RconRequest& request : removed) request.complete({});
}

bool RconSender::flush(Priority lowest, std::chrono::milliseconds timeout) {
    std::unique_lock lock(mutex_);
    return finished_.wait_for(lock, timeout,
                              [&] { return active_ == 0 && !queue_.contains(lowest); });
}

void RconSender::resolve_again() const {
    // Nobody waits for this thread, because a lookup can hang for a minute.
    start_thread("lookup", [server = server_](const std::stop_token&) {
        const SocketAddress known = server->get();
        try {
            const SocketAddress found = resolve_host_port(known.host, known.port);
            if (found.text() == known.text()) return;
            server->change([&](SocketAddress& address) { address = found; });
            log::info("The game server has a new address", {{"addr", found.text()}});
        } catch (const Error&) {
            // The name may resolve again later.
        }
    }).detach();
}

void RconSender::run(const std::stop_token& stop) {
    const std::stop_callback wake_on_stop(stop, [this] { wake(); });
    while (!stop.stop_requested()) {
        wait_for_work();
        in_flight_.remove_if([this](InFlight& sent) { return receive(sent); });
        if (Clock::now() >= next_send_) send_next();
    }
}

void RconSender::wake() {
    ::eventfd_write(wake_event_.get(), 1);
}

// Returns when a datagram has arrived, a deadline has passed, or wake() was called.
void RconSender::wait_for_work() {
    Clock::time_point deadline = Clock::now() + 1h;
    if (const std::lock_guard lock(mutex_); !queue_.empty()) deadline = next_send_;
    std::vector<pollfd> descriptors = {{wake_event_.get(), POLLIN, 0}};
    for (const InFlight& sent : in_flight_) {
        descriptors.push_back({sent.exchange.descriptor(), POLLIN, 0});
        deadline = std::min(deadline, sent.exchange.deadline());
    }
    const auto left = std::max(deadline - Clock::now(), Clock::duration::zero());
    const auto seconds = std::chrono::floor<std::chrono::seconds>(left);
    const timespec timeout{seconds.count(), (left - seconds).count()};
    ::ppoll(descriptors.data(), descriptors.size(), &timeout, nullptr);
    eventfd_t wake_count = 0;
    ::eventfd_read(wake_event_.get(), &wake_count);
}

void RconSender::send_next() {
    std::unique_lock lock(mutex_);
    if (queue_.empty()) return;
    RconRequest request = queue_.pop();
    ++active_;
    lock.unlock();

    if (request.options.precondition && !request.options.precondition()) {
        // A kick whose reply was lost has removed the player.
        const Delivery delivery = request.is_repeated ? Delivery::answered : Delivery::cancelled;
        return finish(std::move(request), {.delivery = delivery});
    }
    std::exception_ptr error;
    try {
        Exchange exchange(server_->get(), rcon_packet(password_, request.command), timing_,
                          request.reads_reply);
        next_send_ = Clock::now() + timing_.command_interval;
        in_flight_.push_back({std::move(request), std::move(exchange)});
        return;
    } catch (const Error&) {
        error = std::current_exception();
    }
    finish(std::move(request), {.error = std::move(error)});
}

// Returns whether the exchange is over; its request has then been finished or queued again.
bool RconSender::receive(InFlight& sent) {
    auto& [request, exchange] = sent;
    std::exception_ptr error;
    try {
        if (!exchange.receive()) return false;
        check_password(exchange);
    } catch (const Error&) {
        error = std::current_exception();
    }
    if (error) {
        finish(std::move(request), {.error = std::move(error)});
    } else if (exchange.answered()) {
        finish(std::move(request), {.delivery = Delivery::answered, .reply = exchange.reply()});
    } else if (request.retries-- > 0) {
        request.is_repeated = true;
        const std::lock_guard lock(mutex_);
        queue_.push_front(std::move(request));
        --active_;
    } else {
        log::debug("RCON response timeout (may be normal for write commands)",
                   {{"command", without_secrets(request.command)}});
        finish(std::move(request), {.delivery = Delivery::unanswered});
    }
    return true;
}

// Called outside `catch`, so that the thread that gets an error is the one that frees it:
// ThreadSanitizer does not see the reference counter of an exception.
void RconSender::finish(RconRequest request, RconResult result) {
    request.complete(std::move(result));
    const std::lock_guard lock(mutex_);
    --active_;
    finished_.notify_all();
}

// Throws RconPasswordError when the server rejected the password.
void RconSender::check_password(const Exchange& exchange) {
    const auto now = Clock::now();
    if (exchange.answered()) {
        const std::string reply = exchange.reply();
        rejection_ = rejects_password(reply) ? reply : "";
        rejection_expiry_ = now + rejection_lifetime;
    }
    if (rejection_.empty() || now >= rejection_expiry_) return;
    if (now >= next_rejection_log_) {
        next_rejection_log_ = now + rejection_log_interval;
        log::error("The game server rejects RCON commands: check rcon_password in [server]",
                   {{"reply", trim(rejection_)}});
    }
    throw RconPasswordError(rejection_);
}

}  // namespace qv
