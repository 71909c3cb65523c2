#include <fmt/format.h>

#include <array>
#include <boost/asio/buffer.hpp>
#include <boost/asio/write.hpp>
#include <boost/beast/core/buffers_suffix.hpp>
#include <boost/beast/core/flat_buffer.hpp>
#include <boost/beast/http.hpp>
#include <boost/beast/ssl/ssl_stream.hpp>
#include <boost/beast/websocket/rfc6455.hpp>
#include <boost/beast/websocket/ssl.hpp>
#include <mutex>
#include <optional>
#include <type_traits>
#include <utility>

#include "base/log.h"
#include "net/http2_connection.h"
#include "net/loop.h"
#include "net/websocket_connection.h"

namespace qv::net {
namespace {

namespace http = beast::http;
using TlsStream = beast::ssl_stream<TcpSocket>;
using Message = http::request<http::string_body>;

Request to_request(Message& message) {
    Request request;
    request.method = message.method_string();
    request.set_target(message.target());
    for (const auto& field : message) {
        request.headers.push_back({field.name_string(), field.value()});
    }
    request.body = std::move(message.body());
    return request;
}

// The status line and headers of a response.
std::string format_head(const Response& response, std::size_t size, const Message& request,
                        bool is_last) {
    const bool is_http_1_0 = request.version() == 10;
    std::string head = fmt::format("HTTP/1.{} {} ", is_http_1_0 ? 0 : 1, response.status);
    head += reason_phrase(response.status);
    head += "\r\n";
    const auto add = [&](std::string_view name, std::string_view value) {
        for (const std::string_view part :
             {name, std::string_view(": "), value, std::string_view("\r\n")}) {
            head += part;
        }
    };
    if (!response.content_type.empty()) add("Content-Type", response.content_type);
    for (const Header& header : response.headers) add(header.name, header.value);
    if (response.has_content_length()) add("Content-Length", std::to_string(size));
    if (is_last) add("Connection", "close");
    if (!is_last && is_http_1_0) add("Connection", "keep-alive");
    return head += "\r\n";
}

// An HTTP/1.1 connection, which serves one request at a time. A worker thread owns it from the
// start of a handler until the response is being written; everything else happens on the loop's
// thread. The mutex is needed because the loop may close the connection at any time.
template <class Stream>
class HttpConnection final : public Connection,
                             public std::enable_shared_from_this<HttpConnection<Stream>> {
    static constexpr bool encrypted = std::is_same_v<Stream, TlsStream>;

public:
    template <class... Tls>
    HttpConnection(TcpSocket socket, Service& service, std::shared_ptr<Loop> loop, Tls&... tls)
        : service_(service), loop_(std::move(loop)), stream_(std::move(socket), tls...) {}
    ~HttpConnection() override { loop_->remove(this); }

    void start(const tcp::endpoint& peer, std::unique_ptr<ConnectionLimiter::Slot> reserved) {
        loop_->add(this->shared_from_this());
        peer_ = {peer.address().to_string(), peer.port()};
        slot = std::move(reserved);
        slot->admit(peer_.address, evictor(this->weak_from_this()));
        if constexpr (encrypted) {
            start_handshake();
        } else {
            read_head();
        }
    }

    void shut_down() override {
        std::lock_guard lock(mutex_);
        if (!closed_) close_socket();
    }

private:
    TcpSocket& socket() { return beast::get_lowest_layer(stream_); }

    // A function that closes the connection and may be called on any thread.
    std::function<void()> evictor(std::weak_ptr<Connection> connection) const {
        return [loop = loop_, weak = std::move(connection)] {
            asio::post(loop->context, [weak] {
                if (const auto evicted = weak.lock()) evicted->shut_down();
            });
        };
    }

    void close_socket() {
        closed_ = true;
        beast::error_code ignored;
        socket().close(ignored);
    }

    template <class Next>
    auto then(Next next) {
        return [self = this->shared_from_this(), next](beast::error_code error, std::size_t = 0) {
            ((*self).*next)(error);
        };
    }

    void start_handshake() {
        this->set_deadline(std::chrono::seconds(10));
        slot->set_handshaking(true);
        stream_.async_handshake(asio::ssl::stream_base::server,
                                then(&HttpConnection::on_handshake));
    }

    void on_handshake(beast::error_code error) {
        if (error) {
            log::warn("TLS handshake failed", {{"peer", peer_.text()}, {"error", error.message()}});
            return close_socket();
        }
        slot->set_handshaking(false);
        peer_.certificate = peer_fingerprint(stream_.native_handle());
        read_head();
    }

    void read_head() {
        parser_.emplace();
        parser_->header_limit(header_size_limit);
        parser_->body_limit(service_.options.body_limit);
        this->set_deadline(service_.options.idle);
        http::async_read_header(stream_, buffer_, *parser_, then(&HttpConnection::on_head));
    }

    void on_head(beast::error_code error) {
        if constexpr (encrypted) {
            // The parser rejects the preface without consuming it.
            const std::string_view received(static_cast<const char*>(buffer_.data().data()),
                                            buffer_.size());
            if (error && !closed_ && received.starts_with(Http2Session::preface_line)) {
                return hand_over<Http2Connection<Stream>>(peer_)->start(received);
            }
        }
        // With an unknown transfer encoding the body has no known end, and could be parsed as a
        // request.
        const bool has_end =
            parser_->chunked() || !parser_->get().count(http::field::transfer_encoding);
        if (!error && !has_end) error = http::error::bad_transfer_encoding;
        const auto header_count = std::distance(parser_->get().begin(), parser_->get().end());
        if (!error && header_count > header_count_limit) error = http::error::header_limit;
        if (error) return on_read_error(error);
        if (parser_->is_done()) return handle();
        const auto body_size = parser_->content_length().value_or(service_.options.body_limit);
        if (body_size > small_body) slot->set_buffered_bytes(body_size);
        this->set_deadline(service_.options.transfer);
        if (!beast::iequals(parser_->get()[http::field::expect], "100-continue")) {
            return read_body({});
        }
        static constexpr std::string_view continue_line = "HTTP/1.1 100 Continue\r\n\r\n";
        asio::async_write(stream_, asio::buffer(continue_line), then(&HttpConnection::read_body));
    }

    void read_body(beast::error_code error) {
        if (error) return close_socket();
        http::async_read(stream_, buffer_, *parser_, then(&HttpConnection::on_body));
    }

    void on_body(beast::error_code error) {
        if (error) return on_read_error(error);
        handle();
    }

    void on_read_error(beast::error_code error) {
        if (error == http::error::body_limit) {
            // The handler rejects it, so that authentication errors take precedence over a 413.
            has_unread_input_ = true;
            return handle();
        }
        const bool malformed =
            error.category() == make_error_code(http::error::bad_method).category() &&
            error != http::error::end_of_stream && error != http::error::partial_message;
        if (encrypted && (malformed || error == http::error::partial_message)) {
            log_connection_error(peer_, error.message());
        }
        if (!malformed) return close_socket();
        has_unread_input_ = true;
        respond(error == http::error::header_limit
                    ? Response::text(431, "Request header is too large")
                    : Response::text(400, "Malformed request: " + error.message()));
    }

    void handle() {
        if (closed_) return;
        this->clear_deadline();
        slot->set_busy();
        request_ = to_request(parser_->get());
        request_.body_too_large = has_unread_input_;
        service_.pool->submit([self = this->shared_from_this()] {
            Response response = self->service_.run_handler(self->request_, self->peer_);
            std::lock_guard lock(self->mutex_);
            if (!self->closed_) self->respond(std::move(response));
        });
    }

    void respond(Response response) {
        if (response.websocket && beast::websocket::is_upgrade(parser_->get())) {
            return asio::post(loop_->context,
                              [self = this->shared_from_this(),
                               opened = std::move(response.websocket)] { self->upgrade(opened); });
        }
        if (response.websocket) response = not_an_upgrade();
        close_after_response_ = has_unread_input_ || !parser_->get().keep_alive();
        owned_body_ = std::move(response.body);
        body_ = response.static_body.empty() ? owned_body_ : response.static_body;
        head_ = format_head(response, body_.size(), parser_->get(), close_after_response_);
        if (parser_->get().method() == http::verb::head) body_ = {};
        this->set_deadline(service_.options.transfer);
        slot->set_waiting();
        write();
    }

    // Most responses fit into the socket buffer; only a remainder goes through the loop.
    void write() {
        beast::buffers_suffix rest(
            std::array{asio::buffer(std::as_const(head_)), asio::buffer(body_)});
        if constexpr (!encrypted) {
            beast::error_code error;
            rest.consume(stream_.write_some(rest, error));
            if (error && error != asio::error::would_block) return close_socket();
            if (beast::buffer_bytes(rest) == 0) return on_written({});
        }
        asio::async_write(stream_, rest, then(&HttpConnection::on_written));
    }

    void on_written(beast::error_code error) {
        if (error) return close_socket();
        // Swapping frees the memory, which clearing would keep.
        std::string().swap(owned_body_);
        std::string().swap(request_.body);
        slot->set_buffered_bytes(0);
        close_after_response_ ? begin_close() : read_head();
    }

    void upgrade(const std::function<void(std::shared_ptr<WebSocket>)>& opened) {
        if (closed_) return;
        hand_over<WebSocketConnection<Stream>>()->accept(parser_->get(), opened);
    }

    // Moves the stream and the slot to a connection of another protocol.
    template <class Successor, class... Args>
    std::shared_ptr<Successor> hand_over(const Args&... args) {
        closed_ = true;
        auto successor = std::make_shared<Successor>(std::move(stream_), args..., service_, loop_);
        successor->slot = std::move(slot);
        successor->slot->set_busy();
        successor->slot->set_buffered_bytes(0);  // an upgrade request may have had a body
        successor->slot->set_evict(evictor(successor));
        return successor;
    }

    // Closing with unread input would reset the connection and discard the response in flight, so
    // input is drained briefly.
    void begin_close() {
        this->set_deadline(std::chrono::seconds(3));
        if constexpr (encrypted) {
            stream_.async_shutdown(then(&HttpConnection::on_tls_closed));
        } else {
            on_tls_closed({});
        }
    }

    void on_tls_closed(beast::error_code) {
        beast::error_code ignored;
        socket().shutdown(tcp::socket::shutdown_send, ignored);
        drain({});
    }

    void drain(beast::error_code error) {
        if (error) return close_socket();
        buffer_.clear();
        socket().async_read_some(buffer_.prepare(drain_size), then(&HttpConnection::drain));
    }

    static constexpr std::ptrdiff_t header_count_limit = 100;
    static constexpr std::size_t small_body = 16 * 1024;  // bounded by the connection limit alone
    static constexpr std::size_t drain_size = 16 * 1024;

    Service& service_;
    const std::shared_ptr<Loop> loop_;
    std::mutex mutex_;
    Stream stream_;
    Peer peer_;
    beast::flat_buffer buffer_{2 * header_size_limit};  // also bounds chunk headers and trailers
    std::optional<http::request_parser<http::string_body>> parser_;
    Request request_;
    std::string head_;  // of the response being written
    std::string owned_body_;
    std::string_view body_;
    bool close_after_response_ = false;  // the connection closes after this response
    bool has_unread_input_ = false;      // part of the request was not read
    bool closed_ = false;
};

}  // namespace

void serve(TcpSocket socket, std::unique_ptr<ConnectionLimiter::Slot> slot, Service& service,
           const std::shared_ptr<Loop>& loop) {
    beast::error_code error;
    const tcp::endpoint peer = socket.remote_endpoint(error);
    if (error) return;  // already disconnected
    socket.set_option(tcp::no_delay(true), error);
    socket.non_blocking(true, error);
    if (service.tls) {
        std::make_shared<HttpConnection<TlsStream>>(std::move(socket), service, loop, *service.tls)
            ->start(peer, std::move(slot));
    } else {
        std::make_shared<HttpConnection<TcpSocket>>(std::move(socket), service, loop)
            ->start(peer, std::move(slot));
    }
}

}  // namespace qv::net
