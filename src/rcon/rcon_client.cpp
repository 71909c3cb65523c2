#include "rcon/rcon_client.h"

#include <algorithm>
#include <exception>
#include <utility>

#include "base/log.h"
#include "base/queue.h"
#include "base/text.h"
#include "rcon/sender.h"
#include "rcon/variables.h"

namespace qv {
namespace {

int retries(Retry retry) {
    return retry == Retry::once ? 1 : 0;
}

// For a command that nobody waits for.
void log_failure(std::string_view command, const std::exception_ptr& failure) {
    try {
        std::rethrow_exception(failure);
    } catch (const RconPasswordError&) {
        // The sender logs it once a minute.
    } catch (const std::exception& error) {
        log::warn("RCON command failed",
                  {{"command", without_secrets(command)}, {"error", error.what()}});
    }
}

}  // namespace

RconPasswordError::RconPasswordError(std::string reply)
    : Error("The game server rejects rcon_password: {}", trim(reply)), reply_(std::move(reply)) {}

RconClient::RconClient(SocketAddress address, std::string password, RconTiming timing) {
    if (!is_usable_password(password)) {
        log::warn(
            "rcon_password contains a blank, \"%\" or a non-ASCII character: the game server "
            "will never accept it");
    }
    sender_ = std::make_shared<RconSender>(std::move(address), std::move(password), timing);
}

RconReply RconClient::send(std::string_view command, SendOptions options) const {
    return read_reply(command, std::move(options),
                      is_repeatable(command) ? Retry::once : Retry::never);
}

RconReply RconClient::query(std::string_view command, SendOptions options) const {
    return read_reply(command, std::move(options), Retry::once);
}

Delivery RconClient::execute(std::string_view command, SendOptions options, Retry retry) const {
    return submit({.command = std::string(command),
                   .options = std::move(options),
                   .retries = retries(retry)})
        .delivery;
}

void RconClient::discard_messages(std::uint64_t recipient, std::uint64_t except_batch) const {
    sender_->discard_messages(recipient, except_batch);
}

bool RconClient::flush(Priority lowest, std::chrono::milliseconds timeout) const {
    return sender_->flush(lowest, timeout);
}

void RconClient::resolve_again() const {
    sender_->resolve_again();
}

std::string RconClient::build_rcon_packet(std::string_view command) const {
    return rcon_packet(sender_->password(), command);
}

RconReply RconClient::read_reply(std::string_view command, SendOptions options, Retry retry) const {
    options.wait = true;
    RconResult result = submit({.command = std::string(command),
                                .options = std::move(options),
                                .reads_reply = true,
                                .retries = retries(retry)});
    return {std::move(result.reply), result.delivery == Delivery::answered};
}

RconResult RconClient::submit(RconRequest request) const {
    const auto waiter = request.options.wait ? std::make_shared<Queue<RconResult>>(1) : nullptr;
    request.complete = [waiter, command = request.command,
                        on_done = std::move(request.options.on_done)](RconResult result) {
        if (!result.error && on_done) on_done(result.delivery);
        if (waiter) {
            waiter->push(std::move(result));
        } else if (result.error) {
            log_failure(command, result.error);
        }
    };
    sender_->submit(std::move(request));
    if (!waiter) return {.delivery = Delivery::queued};

    RconResult result = *waiter->pop();
    if (result.error) std::rethrow_exception(result.error);
    return result;
}

bool is_repeatable(std::string_view command) {
    static constexpr std::string_view names[] = {"status", "players", "serverinfo", "dumpuser",
                                                 "fdir",   "set",     "seta",       "sets"};
    const std::string_view first_word = command.substr(0, command.find(' '));
    return std::ranges::any_of(
        names, [&](std::string_view name) { return equal_ignoring_ascii_case(first_word, name); });
}

}  // namespace qv
