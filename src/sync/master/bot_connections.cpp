#include "sync/master/bot_connections.h"

#include <algorithm>
#include <utility>

#include "base/log.h"
#include "record/json.h"
#include "sync/master/identity.h"
#include "sync/protocol/message.h"

namespace qv::sync {
namespace {

void log_failed_send(Storage::Id server_id, std::string_view reason) {
    log::warn("Failed to send WS message to client", {{"server_id", server_id}, {"error", reason}});
}

}  // namespace

void BotConnections::add(std::shared_ptr<net::WebSocket> socket, std::string certificate) {
    const auto is_counted = [&](const Connection& other) {
        return other.certificate == certificate && other.socket->is_open();
    };
    std::lock_guard lock(mutex_);
    if (std::cmp_greater_equal(std::ranges::count_if(connections_, is_counted),
                               connections_per_certificate)) {
        log::warn("Too many websockets for one certificate; closing its oldest",
                  {{"certificate", certificate}, {"limit", connections_per_certificate}});
        std::ranges::find_if(connections_, is_counted)->socket->close();
    }
    connections_.push_back({std::move(socket), std::move(certificate)});
}

void BotConnections::identify(const net::WebSocket& socket, Storage::Id server_id) {
    std::lock_guard lock(mutex_);
    for (Connection& each : connections_) {
        if (each.socket.get() == &socket) {
            each.server_id = server_id;
        } else if (each.server_id == server_id) {
            each.server_id.reset();
            each.socket->close();
        }
    }
}

bool BotConnections::remove(const net::WebSocket& socket) {
    std::lock_guard lock(mutex_);
    const auto entry = std::ranges::find(connections_, &socket,
                                         [](const Connection& each) { return each.socket.get(); });
    if (entry == connections_.end()) return false;
    const bool was_current = entry->server_id.has_value();
    connections_.erase(entry);
    return was_current;
}

SendResult BotConnections::send(Storage::Id server_id, const SyncMessage& message) const {
    const auto bot = find(server_id);
    if (!bot) return SendResult::NotConnected;
    const auto text = std::make_shared<const std::string>(record::to_json(message));
    const SendResult result = enqueue(*bot, text, send_timeout_);
    const bool is_command = std::holds_alternative<message::Command>(message);
    if (result != SendResult::Sent || !is_command) return result;
    // Otherwise a ban sent into a broken network would be reported as sent. A failed confirmation
    // resets the connection, and the bot drops a command that it reads later.
    if (bot->socket->confirm_delivery(send_timeout_)) return SendResult::Sent;
    log_failed_send(server_id, "the bot did not confirm the command");
    return SendResult::Failed;
}

void BotConnections::send_to_others(Storage::Id excluded, const SyncMessage& message) const {
    std::vector<Connection> bots;
    {
        std::lock_guard lock(mutex_);
        std::ranges::copy_if(connections_, std::back_inserter(bots), [&](const Connection& each) {
            return each.server_id && each.server_id != excluded;
        });
    }
    const auto text = std::make_shared<const std::string>(record::to_json(message));
    for (const Connection& bot : bots) enqueue(bot, text, std::chrono::nanoseconds(0));
}

std::optional<BotConnections::Connection> BotConnections::find(Storage::Id server_id) const {
    std::lock_guard lock(mutex_);
    const auto entry = std::ranges::find(connections_, server_id, &Connection::server_id);
    return entry == connections_.end() ? std::nullopt : std::optional(*entry);
}

SendResult BotConnections::enqueue(const Connection& bot, std::shared_ptr<const std::string> text,
                                   std::chrono::nanoseconds wait) const {
    try {
        authorize_server(storage_, *bot.server_id, bot.certificate);
        if (bot.socket->send_for(std::move(text), wait)) return SendResult::Sent;
        log_failed_send(*bot.server_id, "the queue is full or closed");
    } catch (const Forbidden&) {
        bot.socket->close();
        return SendResult::NotConnected;
    } catch (const StorageError& error) {
        log_failed_send(*bot.server_id, error.what());
    }
    return SendResult::Failed;
}

}  // namespace qv::sync
