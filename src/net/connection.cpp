#include <boost/asio/buffer.hpp>
#include <boost/beast/core/flat_buffer.hpp>
#include <boost/beast/http.hpp>
#include <boost/beast/ssl/ssl_stream.hpp>
#include <boost/beast/websocket/rfc6455.hpp>
#include <boost/beast/websocket/ssl.hpp>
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
using TlsStream = beast::ssl_stream<TcpStream>;

Request to_request(http::request<http::string_body>& message) {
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

http::response<http::string_body> to_message(Response response,
                                             const http::request<http::string_body>& request) {
    http::response<http::string_body> message(static_cast<http::status>(response.status),
                                              request.version() == 10 ? 10 : 11);
    if (!response.content_type.empty()) {
        message.set(http::field::content_type, response.content_type);
    }
    for (const Header& header : response.headers) message.set(header.name, header.value);
    if (response.status != 204 && response.status != 304) {
        message.content_length(response.body.size());
    }
    if (request.method() != http::verb::head) message.body() = std::move(response.body);
    return message;
}

// One connection from its first byte to its last: one request after the other.
template <class Stream>
class HttpConnection final : public Connection,
                             public std::enable_shared_from_this<HttpConnection<Stream>> {
    static constexpr bool encrypted = std::is_same_v<Stream, TlsStream>;

public:
    template <class... Tls>
    HttpConnection(TcpSocket socket, Service& service, std::shared_ptr<Loop> loop, Tls&... tls)
        : service_(service), loop_(std::move(loop)), stream_(std::move(socket), tls...) {}
    ~HttpConnection() override { loop_->remove(this); }

    void start(const tcp::endpoint& peer) {
        loop_->add(this->shared_from_this());
        peer_ = peer;
        if constexpr (encrypted) {
            shake_hands();
        } else {
            read_head();
        }
    }

    void close() override {
        closed_ = true;
        socket().close();
    }

private:
    TcpStream& socket() { return beast::get_lowest_layer(stream_); }

    template <class Next>
    auto then(Next next) {
        return [self = this->shared_from_this(), next](beast::error_code fault, std::size_t = 0) {
            ((*self).*next)(fault);
        };
    }

    void shake_hands() {
        socket().expires_after(std::chrono::seconds(20));
        stream_.async_handshake(asio::ssl::stream_base::server,
                                then(&HttpConnection::on_handshake));
    }

    void on_handshake(beast::error_code fault) {
        if (fault) {
            log::warn("TLS handshake failed", {{"peer", peer_text()}, {"error", fault.message()}});
            return close();
        }
        certificate_ = peer_fingerprint(stream_.native_handle());
        read_head();
    }

    void read_head() {
        parser_.emplace();
        parser_->header_limit(head_limit);
        parser_->body_limit(service_.options.body_limit);
        socket().expires_after(service_.options.idle);
        http::async_read_header(stream_, buffer_, *parser_, then(&HttpConnection::on_head));
    }

    void on_head(beast::error_code fault) {
        if (fault) return on_fault(fault);
        if (parser_->is_done()) return handle();
        socket().expires_after(service_.options.transfer);
        if (!beast::iequals(parser_->get()[http::field::expect], "100-continue")) {
            return read_body({});
        }
        static constexpr std::string_view go_on = "HTTP/1.1 100 Continue\r\n\r\n";
        asio::async_write(stream_, asio::buffer(go_on), then(&HttpConnection::read_body));
    }

    void read_body(beast::error_code fault) {
        if (fault) return close();
        http::async_read(stream_, buffer_, *parser_, then(&HttpConnection::on_body));
    }

    void on_body(beast::error_code fault) {
        if (fault) return on_fault(fault);
        handle();
    }

    void on_fault(beast::error_code fault) {
        if (fault == http::error::body_limit) {
            // The handler refuses it: whoever has no right here learns that first.
            unread_ = true;
            return handle();
        }
        const bool malformed =
            fault.category() == make_error_code(http::error::bad_method).category() &&
            fault != http::error::end_of_stream && fault != http::error::partial_message;
        if (!malformed) return close();
        unread_ = true;
        answer(fault == http::error::header_limit
                   ? Response::text(431, "Request header is too large")
                   : Response::text(400, "Malformed request: " + fault.message()));
    }

    void handle() {
        request_ = to_request(parser_->get());
        request_.body_too_large = unread_;
        request_.peer_address = peer_.address().to_string();
        request_.peer_port = peer_.port();
        request_.certificate = certificate_;
        request_.stop = service_.stop.get_token();
        service_.pool->submit([self = this->shared_from_this()]() mutable {
            self->response_ = self->run_handler();
            asio::post(self->loop_->context, [self] {
                self->request_ = {};
                self->answer(std::move(self->response_));
            });
        });
    }

    // On a worker.
    Response run_handler() {
        try {
            return service_.handler(request_);
        } catch (const std::exception& fault) {
            log::error(
                "Request failed",
                {{"method", request_.method}, {"path", request_.path}, {"error", fault.what()}});
            return Response::text(500, "Internal server error");
        }
    }

    void answer(Response response) {
        if (closed_) return;
        if (response.websocket) {
            if (beast::websocket::is_upgrade(parser_->get())) {
                return upgrade(std::move(response.websocket));
            }
            response = Response::text(400, "Expected a websocket upgrade");
        }
        message_ = to_message(std::move(response), parser_->get());
        message_.keep_alive(!unread_ && parser_->get().keep_alive());
        socket().expires_after(service_.options.transfer);
        http::async_write(stream_, message_, then(&HttpConnection::on_answered));
    }

    void on_answered(beast::error_code fault) {
        if (fault) return close();
        const bool last = !message_.keep_alive();
        message_ = {};
        last ? say_goodbye() : read_head();
    }

    void upgrade(std::function<void(std::shared_ptr<WebSocket>)> opened) {
        loop_->remove(this);  // without its stream there is nothing left to close
        auto connection = std::make_shared<WebSocketConnection<Stream>>(std::move(stream_), loop_);
        Service& service = service_;
        connection->accept(parser_->get(), [&service, connection = connection.get(),
                                            opened = std::move(opened)] {
            service.pool->submit([opened, held = connection->shared_from_this()] { opened(held); });
        });
    }

    // Closing with unread bytes would throw away the answer that is still on its way, so the rest
    // is read for a moment.
    void say_goodbye() {
        socket().expires_after(std::chrono::seconds(3));
        if constexpr (encrypted) {
            stream_.async_shutdown(then(&HttpConnection::on_goodbye));
        } else {
            on_goodbye({});
        }
    }

    void on_goodbye(beast::error_code) {
        beast::error_code ignored;
        socket().socket().shutdown(tcp::socket::shutdown_send, ignored);
        drain({});
    }

    void drain(beast::error_code fault) {
        if (fault) return close();
        buffer_.clear();
        socket().async_read_some(buffer_.prepare(drained_at_once), then(&HttpConnection::drain));
    }

    std::string peer_text() const {
        std::ostringstream text;
        text << peer_;
        return text.str();
    }

    static constexpr std::uint32_t head_limit = 16 * 1024;
    static constexpr std::size_t drained_at_once = 16 * 1024;

    Service& service_;
    const std::shared_ptr<Loop> loop_;
    Stream stream_;
    tcp::endpoint peer_;
    std::string certificate_;
    beast::flat_buffer buffer_;
    std::optional<http::request_parser<http::string_body>> parser_;
    http::response<http::string_body> message_;
    Request request_;    // the worker's while the handler runs
    Response response_;  // likewise
    bool unread_ = false;
    bool closed_ = false;
};

}  // namespace

void serve(TcpSocket socket, Service& service, const std::shared_ptr<Loop>& loop) {
    beast::error_code fault;
    const tcp::endpoint peer = socket.remote_endpoint(fault);
    if (fault) return;  // gone again
    socket.set_option(tcp::no_delay(true), fault);
    if (service.tls) {
        std::make_shared<HttpConnection<TlsStream>>(std::move(socket), service, loop, *service.tls)
            ->start(peer);
    } else {
        std::make_shared<HttpConnection<TcpStream>>(std::move(socket), service, loop)->start(peer);
    }
}

}  // namespace qv::net
