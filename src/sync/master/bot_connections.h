#pragma once

#include <chrono>
#include <cstddef>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "net/http.h"
#include "storage/storage.h"

namespace qv::sync {

struct SyncMessage;

enum class SendResult { Sent, NotConnected, Failed };

// The open websockets of the internal API, and the server that each belongs to. Thread-safe.
class BotConnections {
public:
    static constexpr std::size_t connections_per_certificate = 4;

    // `send_timeout` limits the waits for space in a bot's queue and for its confirmation.
    BotConnections(Storage& storage, std::chrono::nanoseconds send_timeout)
        : storage_(storage), send_timeout_(send_timeout) {}

    // A certificate that is at its limit loses its oldest connection.
    void add(std::shared_ptr<net::WebSocket> socket, std::string certificate);
    // Makes an added connection the server's, and closes the one that it replaces.
    void identify(const net::WebSocket& socket, Storage::Id server_id);
    // Returns whether it still was the connection of a server.
    bool remove(const net::WebSocket& socket);

    bool contains(Storage::Id server_id) const { return find(server_id).has_value(); }

    // A connection whose certificate no longer matches the server's row gets nothing and is closed.
    // A remote command counts as failed unless the bot has read it within the timeout.
    SendResult send(Storage::Id server_id, const SyncMessage& message) const;
    // Sends to every bot but one, without waiting. A bot whose queue is full misses the message.
    void send_to_others(Storage::Id excluded, const SyncMessage& message) const;

private:
    struct Connection {
        std::shared_ptr<net::WebSocket> socket;
        std::string certificate;
        std::optional<Storage::Id> server_id = {};  // once the bot has named it
    };

    std::optional<Connection> find(Storage::Id server_id) const;
    SendResult enqueue(const Connection& bot, std::shared_ptr<const std::string> text,
                       std::chrono::nanoseconds wait) const;

    Storage& storage_;
    const std::chrono::nanoseconds send_timeout_;
    mutable std::mutex mutex_;
    std::vector<Connection> connections_;  // oldest first
};

}  // namespace qv::sync
