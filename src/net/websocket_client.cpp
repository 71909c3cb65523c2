#include "net/websocket_client.h"

#include <poll.h>

#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/beast/core/buffers_to_string.hpp>
#include <boost/beast/core/flat_buffer.hpp>
#include <boost/beast/ssl/ssl_stream.hpp>
#include <boost/beast/websocket/ssl.hpp>
#include <boost/beast/websocket/stream.hpp>

#include "base/descriptor.h"
#include "base/time.h"
#include "net/url.h"

namespace qv::net {
namespace {

namespace asio = boost::asio;
namespace beast = boost::beast;
using asio::ip::tcp;
using Deadline = std::chrono::steady_clock::time_point;
using Outcome = std::optional<beast::error_code>;  // nullopt while the operation is in progress

std::string without_brackets(const std::string& host) {
    return host.starts_with('[') ? host.substr(1, host.size() - 2) : host;
}

// The completion handler of every operation. One type for all keeps Beast's code small.
struct StoreOutcome {
    Outcome* outcome;

    void operator()(beast::error_code error, auto&&...) const { *outcome = error; }
};

}  // namespace

// Runs Beast's asynchronous operations on the calling thread, which adds deadlines and stop
// requests to them.
class WebSocketClient::Session {
public:
    explicit Session(const WebSocketOptions& options)
        : options_(options), tls_(client_tls_context(options.tls).release()) {}

    ~Session() {
        close();
        context_.restart();
        context_.poll();  // cancelled operations must end before the stream does
    }

    void connect(const Url& url, const std::stop_token& stop) {
        if (url.scheme != "https") throw HttpError("websocket: the URL must begin with https");
        const std::string host = without_brackets(url.host);
        const std::string port = std::to_string(url.port);
        beast::error_code error;
        const auto endpoints = tcp::resolver(context_).resolve(host, port, error);
        if (error) throw HttpError("cannot resolve {}: {}", url.host, error.message());
        const Deadline deadline = deadline_after(options_.timeout);
        for (const auto& entry : endpoints) {
            open_socket(entry.endpoint().protocol());
            socket().async_connect(entry.endpoint(), start());
            // An address whose packets are dropped must leave time for the others.
            wait(outcome_, deadline_after(options_.timeout / endpoints.size()), stop);
            if (outcome_ == beast::error_code() || stop.stop_requested()) break;
        }
        finish(deadline, stop);
        socket().set_option(tcp::no_delay(true), error);

        expect_host(host);
        stream_.next_layer().async_handshake(asio::ssl::stream_base::client, start());
        finish(deadline, stop);
        stream_.async_handshake(url.host + ":" + port, url.path, start());
        finish(deadline, stop);
        set_idle_timeout(options_.idle);
        stream_.read_message_max(options_.message_limit);
    }

    void send(std::string_view text, const std::stop_token& stop) {
        require_open();
        outgoing_ = text;
        stream_.async_write(asio::buffer(outgoing_), start());
        finish(deadline_after(options_.timeout), stop);
    }

    // A read that outlasts the deadline stays in progress for the next call.
    std::optional<std::string> receive(Deadline deadline, const std::stop_token& stop) {
        require_open();
        while (true) {
            if (!std::exchange(reading_, true)) stream_.async_read(incoming_, StoreOutcome{&read_});
            if (!wait(read_, deadline, stop)) return std::nullopt;
            reading_ = false;
            if (const auto error = *std::exchange(read_, std::nullopt)) fail(error.message());
            std::string text = beast::buffers_to_string(incoming_.data());
            incoming_.clear();
            if (stream_.got_text()) return text;
        }
    }

    bool is_closed_by_server() {
        pollfd state{.fd = socket().native_handle(), .events = POLLRDHUP, .revents = 0};
        return ::poll(&state, 1, 0) > 0;
    }

private:
    using Socket = asio::basic_stream_socket<tcp, asio::io_context::executor_type>;

    Socket& socket() { return beast::get_lowest_layer(stream_); }

    // Asio would create the descriptor without close-on-exec.
    void open_socket(const tcp& protocol) {
        beast::error_code error;
        socket().close(error);
        context_.restart();
        context_.poll();  // a cancelled connect() must not end the next one
        Descriptor descriptor(::socket(protocol.family(), SOCK_STREAM | SOCK_CLOEXEC, 0));
        if (!descriptor) fail(system_error_text(errno));
        socket().assign(protocol, descriptor.get(), error);
        if (error) fail(error.message());
        descriptor.release();
    }

    // The server's certificate must name the host.
    void expect_host(std::string host) {
        SSL* ssl = stream_.next_layer().native_handle();
        if (X509_VERIFY_PARAM_set1_ip_asc(SSL_get0_param(ssl), host.c_str()) == 1) return;
        if (SSL_set1_host(ssl, host.c_str()) != 1) fail("invalid host name");
        SSL_ctrl(ssl, SSL_CTRL_SET_TLSEXT_HOSTNAME, TLSEXT_NAMETYPE_host_name, host.data());
    }

    void set_idle_timeout(beast::websocket::stream_base::duration idle) {
        stream_.set_option({.handshake_timeout = beast::websocket::stream_base::none(),
                            .idle_timeout = idle,
                            .keep_alive_pings = true});
    }

    StoreOutcome start() {
        outcome_.reset();
        return {&outcome_};
    }

    // Waits for the operation that start() was given to, and throws unless it succeeds.
    void finish(Deadline deadline, const std::stop_token& stop) {
        if (!wait(outcome_, deadline, stop)) fail(stop.stop_requested() ? "stopped" : "timed out");
        if (*outcome_) fail(outcome_->message());
    }

    bool wait(const Outcome& outcome, Deadline deadline, const std::stop_token& stop) {
        context_.restart();
        const std::stop_callback interrupt(stop, [this] { context_.stop(); });
        while (!outcome && context_.run_one_until(deadline) > 0) continue;
        return outcome.has_value();
    }

    void require_open() const {
        if (closed_) throw HttpError("websocket: the connection is closed");
    }

    [[noreturn]] void fail(const std::string& reason) {
        close();
        throw HttpError("websocket: {}", reason);
    }

    void close() {
        closed_ = true;
        set_idle_timeout(beast::websocket::stream_base::none());
        beast::error_code ignored;
        socket().close(ignored);
    }

    const WebSocketOptions options_;
    asio::io_context context_{1};
    asio::ssl::context tls_;
    beast::websocket::stream<beast::ssl_stream<Socket>, false> stream_{context_, tls_};
    std::string outgoing_;
    beast::flat_buffer incoming_;
    Outcome outcome_;  // of the latest connect, handshake or write
    Outcome read_;
    bool reading_ = false;
    bool closed_ = false;
};

WebSocketClient::WebSocketClient(const std::string& url, const WebSocketOptions& options,
                                 const std::stop_token& stop)
    : session_(std::make_unique<Session>(options)) {
    session_->connect(parse_url(url), stop);
}

WebSocketClient::~WebSocketClient() = default;

void WebSocketClient::send(std::string_view text, const std::stop_token& stop) {
    session_->send(text, stop);
}

std::optional<std::string> WebSocketClient::receive(std::chrono::nanoseconds wait,
                                                    const std::stop_token& stop) {
    return session_->receive(deadline_after(wait), stop);
}

bool WebSocketClient::is_closed_by_server() const {
    return session_->is_closed_by_server();
}

}  // namespace qv::net
