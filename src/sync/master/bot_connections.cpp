#include "sync/master/bot_connections.h"

#include <utility>

#include "base/log.h"
#include "record/json.h"
#include "sync/master/identity.h"
#include "sync/protocol/message.h"

namespace qv::sync {

void BotConnections::add(Storage::Id server_id, std::shared_ptr<net::WebSocket> socket,
                         std::string certificate) {
    Connection connection{std::move(socket), std::move(certificate)};
    {
        std::lock_guard lock(mutex_);
        std::swap(connections_[server_id], connection);
    }
    if (connection.socket) connection.socket->close();
}

bool BotConnections::remove(Storage::Id server_id, const net::WebSocket& socket) {
    std::lock_guard lock(mutex_);
    const auto entry = connections_.find(server_id);
    if (entry == connections_.end() || entry->second.socket.get() != &socket) return false;
    connections_.erase(entry);
    return true;
}

bool BotConnections::contains(Storage::Id server_id) const {
    std::lock_guard lock(mutex_);
    return connections_.contains(server_id);
}

std::vector<Storage::Id> BotConnections::server_ids() const {
    std::vector<Storage::Id> ids;
    std::lock_guard lock(mutex_);
    for (const auto& [id, connection] : connections_) ids.push_back(id);
    return ids;
}

SendResult BotConnections::send(Storage::Id server_id, const SyncMessage& message) const {
    const auto connection = find(server_id);
    if (!connection) return SendResult::NotConnected;
    std::string reason = "the queue is full or closed";
    try {
        authorize_server(storage_, server_id, connection->certificate);
        auto text = std::make_shared<const std::string>(record::to_json(message));
        net::WebSocket& socket = *connection->socket;
        if (socket.send_for(std::move(text), send_timeout_)) {
            // Otherwise a ban sent into a broken network would be reported as sent. A failed
            // confirmation resets the connection, and the bot drops a command that it reads later.
            const bool is_command = std::holds_alternative<message::Command>(message);
            if (!is_command || socket.confirm_delivery(send_timeout_)) return SendResult::Sent;
            reason = "the bot did not confirm the command";
        }
    } catch (const Forbidden&) {
        connection->socket->close();
        return SendResult::NotConnected;
    } catch (const StorageError& error) {
        reason = error.what();
    }
    log::warn("Failed to send WS message to client", {{"server_id", server_id}, {"error", reason}});
    return SendResult::Failed;
}

std::optional<BotConnections::Connection> BotConnections::find(Storage::Id server_id) const {
    std::lock_guard lock(mutex_);
    const auto entry = connections_.find(server_id);
    return entry == connections_.end() ? std::nullopt : std::optional(entry->second);
}

}  // namespace qv::sync
