#pragma once

#include <chrono>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include "net/http.h"
#include "storage/storage.h"

namespace qv::sync {

struct SyncMessage;

enum class SendResult { Sent, NotConnected, Failed };

// The bots that hold their websocket open, by server id. Thread-safe.
class BotConnections {
public:
    // `send_timeout` limits the waits for space in a bot's queue and for its confirmation.
    BotConnections(Storage& storage, std::chrono::nanoseconds send_timeout)
        : storage_(storage), send_timeout_(send_timeout) {}

    // Closes an earlier connection of the same server.
    void add(Storage::Id server_id, std::shared_ptr<net::WebSocket> socket,
             std::string certificate);
    // False when another connection has replaced this one.
    bool remove(Storage::Id server_id, const net::WebSocket& socket);

    bool contains(Storage::Id server_id) const;
    std::vector<Storage::Id> server_ids() const;

    // A connection whose certificate no longer matches the server's row gets nothing and is closed.
    // A remote command counts as failed unless the bot has read it within the timeout.
    SendResult send(Storage::Id server_id, const SyncMessage& message) const;

private:
    struct Connection {
        std::shared_ptr<net::WebSocket> socket;
        std::string certificate;
    };

    std::optional<Connection> find(Storage::Id server_id) const;

    Storage& storage_;
    const std::chrono::nanoseconds send_timeout_;
    mutable std::mutex mutex_;
    std::unordered_map<Storage::Id, Connection> connections_;
};

}  // namespace qv::sync
