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
#include <sstream>
#include <type_traits>
#include <utility>

#include "base/log.h"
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
    const std::string_view target = message.target();
    const auto mark = target.find('?');
    request.path = target.substr(0, mark);
    if (mark != std::string_view::npos) request.query = target.substr(mark + 1);
    for (const auto& field : message) {
        request.headers.push_back({field.name_string(), field.value()});
    }
    request.body = std::move(message.body());
    return request;
}

// Everything of the answer but its body.
std::string head_of(const Response& response, std::size_t size, const Message& request, bool last) {
    const bool old_version = request.version() == 10;
    std::string head = fmt::format("HTTP/1.{} {} ", old_version ? 0 : 1, response.status);
    head += http::obsolete_reason(static_cast<http::status>(response.status));
    head += "\r\n";
    const auto add = [&](std::string_view name, std::string_view value) {
        for (const std::string_view part :
             {name, std::string_view(": "), value, std::string_view("\r\n")}) {
            head += part;
        }
    };
    if (!response.content_type.empty()) add("Content-Type", response.content_type);
    for (const Header& header : response.headers) add(header.name, header.value);
    if (response.status != 204 && response.status != 304) {
        add("Content-Length", std::to_string(size));
    }
    if (last) add("Connection", "close");
    if (!last && old_version) add("Connection", "keep-alive");
    return head += "\r\n";
}

// One connection from its first byte to its last: one request after the other. While a handler
// runs, and until its answer is on its way, the connection is the worker's; otherwise all happens
// on the loop's thread. The loop may close it at any time: that is what the lock is for.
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
        peer_ = peer;
        slot = std::move(reserved);
        slot->admit(peer.address().to_string(), [loop = loop_, weak = this->weak_from_this()] {
            asio::post(loop->context, [weak] {
                if (const auto self = weak.lock()) self->shut_down();
            });
        });
        if constexpr (encrypted) {
            shake_hands();
        } else {
            read_head();
        }
    }

    void shut_down() override {
        std::lock_guard lock(mutex_);
        close_socket();
    }

private:
    TcpSocket& socket() { return beast::get_lowest_layer(stream_); }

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

    void shake_hands() {
        this->must_end_within(std::chrono::seconds(10));
        stream_.async_handshake(asio::ssl::stream_base::server,
                                then(&HttpConnection::on_handshake));
    }

    void on_handshake(beast::error_code error) {
        if (error) {
            log::warn("TLS handshake failed", {{"peer", peer_text()}, {"error", error.message()}});
            return close_socket();
        }
        certificate_ = peer_fingerprint(stream_.native_handle());
        read_head();
    }

    void read_head() {
        parser_.emplace();
        parser_->header_limit(head_limit);
        parser_->body_limit(service_.options.body_limit);
        this->must_end_within(service_.options.idle);
        http::async_read_header(stream_, buffer_, *parser_, then(&HttpConnection::on_head));
    }

    void on_head(beast::error_code error) {
        // Nobody knows where a body in another encoding ends: its rest would pass for a request.
        const bool has_end =
            parser_->chunked() || !parser_->get().count(http::field::transfer_encoding);
        if (!error && !has_end) error = http::error::bad_transfer_encoding;
        const auto header_count = std::distance(parser_->get().begin(), parser_->get().end());
        if (!error && header_count > header_count_limit) error = http::error::header_limit;
        if (error) return on_fault(error);
        if (parser_->is_done()) return handle();
        const auto body_size = parser_->content_length().value_or(service_.options.body_limit);
        if (body_size > small_body) slot->set_buffered_bytes(body_size);
        this->must_end_within(service_.options.transfer);
        if (!beast::iequals(parser_->get()[http::field::expect], "100-continue")) {
            return read_body({});
        }
        static constexpr std::string_view go_on = "HTTP/1.1 100 Continue\r\n\r\n";
        asio::async_write(stream_, asio::buffer(go_on), then(&HttpConnection::read_body));
    }

    void read_body(beast::error_code error) {
        if (error) return close_socket();
        http::async_read(stream_, buffer_, *parser_, then(&HttpConnection::on_body));
    }

    void on_body(beast::error_code error) {
        if (error) return on_fault(error);
        handle();
    }

    void on_fault(beast::error_code error) {
        if (error == http::error::body_limit) {
            // The handler refuses it: whoever has no right here learns that first.
            unread_ = true;
            return handle();
        }
        const bool malformed =
            error.category() == make_error_code(http::error::bad_method).category() &&
            error != http::error::end_of_stream && error != http::error::partial_message;
        if (!malformed) return close_socket();
        unread_ = true;
        answer(error == http::error::header_limit
                   ? Response::text(431, "Request header is too large")
                   : Response::text(400, "Malformed request: " + error.message()));
    }

    void handle() {
        if (closed_) return;
        this->clear_deadline();
        slot->set_busy();
        request_ = to_request(parser_->get());
        request_.body_too_large = unread_;
        request_.peer_address = peer_.address().to_string();
        request_.peer_port = peer_.port();
        request_.certificate = certificate_;
        request_.stop = service_.stop.get_token();
        service_.pool->submit([self = this->shared_from_this()] {
            Response response = self->run_handler();
            std::lock_guard lock(self->mutex_);
            if (!self->closed_) self->answer(std::move(response));
        });
    }

    Response run_handler() {
        try {
            return service_.handler(request_);
        } catch (const std::exception& error) {
            log::error(
                "Request failed",
                {{"method", request_.method}, {"path", request_.path}, {"error", error.what()}});
            return Response::text(500, "Internal server error");
        }
    }

    void answer(Response response) {
        if (response.websocket && beast::websocket::is_upgrade(parser_->get())) {
            return asio::post(loop_->context,
                              [self = this->shared_from_this(),
                               opened = std::move(response.websocket)] { self->upgrade(opened); });
        }
        if (response.websocket) response = Response::text(400, "Expected a websocket upgrade");
        last_ = unread_ || !parser_->get().keep_alive();
        own_body_ = std::move(response.body);
        body_ = response.static_body.empty() ? own_body_ : response.static_body;
        head_ = head_of(response, body_.size(), parser_->get(), last_);
        if (parser_->get().method() == http::verb::head) body_ = {};
        this->must_end_within(service_.options.transfer);
        slot->set_waiting();
        write();
    }

    // Most answers fit into what the system takes at once; only a rest needs the loop.
    void write() {
        beast::buffers_suffix rest(
            std::array{asio::buffer(std::as_const(head_)), asio::buffer(body_)});
        if constexpr (!encrypted) {
            beast::error_code error;
            rest.consume(stream_.write_some(rest, error));
            if (error && error != asio::error::would_block) return close_socket();
            if (beast::buffer_bytes(rest) == 0) return on_answered({});
        }
        asio::async_write(stream_, rest, then(&HttpConnection::on_answered));
    }

    void on_answered(beast::error_code error) {
        if (error) return close_socket();
        // Swapping frees the memory, which clearing would keep.
        std::string().swap(own_body_);
        std::string().swap(request_.body);
        slot->set_buffered_bytes(0);
        last_ ? say_goodbye() : read_head();
    }

    void upgrade(const std::function<void(std::shared_ptr<WebSocket>)>& opened) {
        if (closed_) return;
        loop_->remove(this);  // without its stream there is nothing left to close
        std::make_shared<WebSocketConnection<Stream>>(std::move(stream_), service_, loop_)
            ->accept(parser_->get(), opened);
    }

    // Closing with unread bytes would throw away the answer that is still on its way, so the rest
    // is read for a moment.
    void say_goodbye() {
        this->must_end_within(std::chrono::seconds(3));
        if constexpr (encrypted) {
            stream_.async_shutdown(then(&HttpConnection::on_goodbye));
        } else {
            on_goodbye({});
        }
    }

    void on_goodbye(beast::error_code) {
        beast::error_code ignored;
        socket().shutdown(tcp::socket::shutdown_send, ignored);
        drain({});
    }

    void drain(beast::error_code error) {
        if (error) return close_socket();
        buffer_.clear();
        socket().async_read_some(buffer_.prepare(drained_at_once), then(&HttpConnection::drain));
    }

    std::string peer_text() const {
        std::ostringstream text;
        text << peer_;
        return text.str();
    }

    static constexpr std::uint32_t head_limit = 16 * 1024;
    static constexpr std::ptrdiff_t header_count_limit = 100;
    static constexpr std::size_t small_body = 16 * 1024;  // bounded by the connection limit alone
    static constexpr std::size_t drained_at_once = 16 * 1024;

    Service& service_;
    const std::shared_ptr<Loop> loop_;
    std::mutex mutex_;
    Stream stream_;
    tcp::endpoint peer_;
    std::string certificate_;
    beast::flat_buffer buffer_{2 * head_limit};  // also bounds chunk headers and trailers
    std::optional<http::request_parser<http::string_body>> parser_;
    Request request_;
    std::string head_;  // of the answer that is being written
    std::string own_body_;
    std::string_view body_;
    bool last_ = false;    // the connection ends with this answer
    bool unread_ = false;  // there is more to the request than was read
    bool closed_ = false;
};

}  // namespace

void serve(TcpSocket socket, std::unique_ptr<ConnectionLimiter::Slot> slot, Service& service,
           const std::shared_ptr<Loop>& loop) {
    beast::error_code error;
    const tcp::endpoint peer = socket.remote_endpoint(error);
    if (error) return;  // gone again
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
