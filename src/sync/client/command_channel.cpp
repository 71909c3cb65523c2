#include "sync/client/command_channel.h"

#include "base/log.h"
#include "base/thread.h"
#include "net/websocket_client.h"
#include "record/json.h"
#include "sync/client/payloads.h"

namespace qv::sync {
namespace {

// The master waits for the answer to the ping behind a command, which only the next receive()
// sends. So if the connection has ended by now, the master has reported the command as failed.
bool is_abandoned(const SyncMessage& message, const net::WebSocketClient& socket) {
    const auto* command = std::get_if<message::Command>(&message);
    if (!command || !socket.is_closed_by_server()) return false;
    log::warn("Remote command dropped: the master closed the connection before it was read",
              {{"id", command->command_id}});
    return true;
}

// Returns on a stop request, or when the bot has registered under another id. Throws Error when the
// connection ends.
void receive_messages(net::WebSocketClient& socket, const MasterLink& link, std::int64_t server_id,
                      Queue<SyncMessage>& messages, const std::stop_token& stop) {
    while (!stop.stop_requested()) {
        const auto connection = link.connection();
        if (connection && connection->server_id != server_id) return;

        const auto text = socket.receive(std::chrono::seconds(5), stop);
        if (!text) continue;
        try {
            auto message = record::from_json<SyncMessage>(*text);
            if (!is_abandoned(message, socket)) messages.push(std::move(message), stop);
        } catch (const record::ReadError& error) {
            log::warn("Failed to parse WS message from master", {{"error", error.what()}});
        }
    }
}

}  // namespace

void run_command_channel(MasterLink& link, const BotContext& bot, Queue<SyncMessage>& messages,
                         std::chrono::nanoseconds retry, const std::stop_token& stop) {
    while (const auto connection = link.wait_for_connection(stop)) {
        bool was_open = false;
        try {
            net::WebSocketClient socket(link.url("ws"), {.tls = link.tls_files()}, stop);
            was_open = true;
            const SyncMessage hello =
                message::Heartbeat{heartbeat_payload(connection->server_id, &bot)};
            socket.send(record::to_json(hello), stop);
            log::info("Command channel to master is open");
            receive_messages(socket, link, connection->server_id, messages, stop);
        } catch (const Error& error) {
            if (stop.stop_requested()) return;
            log::warn("Command channel to master failed, will retry", {{"error", error.what()}});
            // The master may have restarted with other data. The socket can outlive a registration.
            if (const auto current = link.connection(); current && was_open)
                link.set_lost(*current);
            sleep_for(retry, stop);
        }
    }
}

}  // namespace qv::sync
