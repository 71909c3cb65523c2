#include "record/log_text.h"
#include "sync/master/handlers.h"
#include "sync/master/pushes.h"
#include "sync/protocol/message.h"

namespace qv::sync::internal {
namespace {

// The master's side of one bot's websocket. The first message, a heartbeat, names the server.
class BotSession final : public net::WebSocket::Receiver {
public:
    BotSession(Master& master, std::shared_ptr<net::WebSocket> socket, std::string certificate)
        : master_(master), socket_(std::move(socket)), certificate_(std::move(certificate)) {}

    void on_message(const std::string& data, bool is_text) override {
        try {
            if (!server_id_) return identify(data, is_text);
            if (!is_text) return;
            authorize(*server_id_);
            const auto received = record::from_json<SyncMessage>(data);
            std::visit([&](const auto& kind) { handle(kind); },
                       static_cast<const SyncMessage::variant&>(received));
        } catch (const Forbidden&) {
            socket_->close();
        } catch (const record::ReadError& error) {
            log::warn("Failed to parse WS message from client", {{"error", error.what()}});
        } catch (const StorageError& error) {
            log::warn("Failed to handle WS message from client", {{"error", error.what()}});
            if (!server_id_) socket_->close();
        }
    }

    void on_closed() override {
        const bool was_current = master_.connections.remove(*socket_);
        if (!received_first_text_) log::warn("Failed to receive identification message on WS");
        if (!server_id_) return;
        log::info("Client WS disconnected", {{"server_id", *server_id_}});
        if (!was_current) return;

        const auto server = master_.storage.get_server(*server_id_);
        if (!server || server->cert_fingerprint != certificate_) return;
        master_.storage.update_server_status(*server_id_, "offline", std::nullopt, 0, 0);
        log::info("Client bot disconnected, marked offline", {{"server_id", *server_id_}});
    }

private:
    static std::optional<Storage::Id> heartbeat_server_id(const std::string& text) try {
        // Parsing takes many times the text's size, and its sender is not authorized yet.
        constexpr std::size_t heartbeat_size_limit = 16 * 1024;
        if (text.size() > heartbeat_size_limit) return std::nullopt;
        const auto first = record::from_json<SyncMessage>(text);
        const auto* heartbeat = std::get_if<message::Heartbeat>(&first);
        return heartbeat ? std::optional(heartbeat->server_id) : std::nullopt;
    } catch (const record::ReadError&) {
        return std::nullopt;
    }

    void identify(const std::string& data, bool is_text) {
        if (!is_text || !socket_->is_open()) return socket_->close();
        received_first_text_ = true;
        const auto id = heartbeat_server_id(data);
        if (!id) {
            log::warn("First WS message was not a Heartbeat, closing");
            return socket_->close();
        }
        authorize(*id);
        server_id_ = id;
        master_.connections.identify(*socket_, *id);
        log::info("Client identified via WS", {{"server_id", *id}});
    }

    // Returns whether there is such a server.
    bool authorize(Storage::Id server_id) const {
        return authorize_server(master_.storage, server_id, certificate_).has_value();
    }

    void handle(const message::Heartbeat& heartbeat) {
        if (heartbeat.server_id != server_id_) authorize(heartbeat.server_id);
        store_server_status(master_.storage, heartbeat);
    }

    void handle(const message::Event& event) {
        const EventPayload& payload = event;
        store_chat_events(master_.storage, *server_id_, {&payload, 1});
    }

    void handle(const message::EventBatch& batch) {
        store_chat_events(master_.storage, *server_id_, batch.events);
    }

    void handle(const message::Penalty& penalty) {
        if (!authorize(penalty.server_id)) return;
        forward_penalty(master_.connections, *server_id_, penalty);
        try {
            persist_penalty(master_.storage, penalty);
        } catch (const StorageError& error) {
            log::warn("Failed to persist penalty on master (WS)", {{"error", error.what()}});
        }
    }

    void handle(const message::Response& answer) {
        if (const auto recipient = master_.bot_requests.recipient_of(answer.request_id)) {
            if (recipient != server_id_) authorize(*recipient);
            if (master_.bot_requests.answer(answer.request_id, answer.response)) return;
        }
        log::warn("Received response for unknown request", {{"request_id", answer.request_id}});
    }

    template <class Kind>
    void handle(const Kind& other) {
        log::warn("Unhandled WS message from client",
                  {{"other", record::log_text(SyncMessage(other))}});
    }

    Master& master_;
    const std::shared_ptr<net::WebSocket> socket_;
    const std::string certificate_;
    std::optional<Storage::Id> server_id_;
    bool received_first_text_ = false;
};

}  // namespace

Response handle_ws(const Call& call) {
    Response response;
    response.websocket = [&master = call.master, certificate = call.request.certificate](
                             const std::shared_ptr<net::WebSocket>& socket) {
        log::info("Internal WebSocket connection established");
        socket->set_receiver(std::make_unique<BotSession>(master, socket, certificate));
        master.connections.add(socket, certificate);
    };
    return response;
}

}  // namespace qv::sync::internal
