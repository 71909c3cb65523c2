#include "bare_server.h"

#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/beast/core.hpp>
#include <boost/beast/http.hpp>
#include <memory>
#include <thread>
#include <utility>
#include <vector>

namespace qv::bench {
namespace {

namespace asio = boost::asio;
namespace beast = boost::beast;
namespace http = beast::http;
using tcp = asio::ip::tcp;

class Connection : public std::enable_shared_from_this<Connection> {
public:
    Connection(tcp::socket socket, const std::string& answer)
        : stream_(std::move(socket)), answer_(answer) {}

    void read() {
        request_ = {};
        http::async_read(stream_, buffer_, request_,
                         [self = shared_from_this()](beast::error_code error, std::size_t) {
                             if (!error) self->write();
                         });
    }

private:
    void write() {
        response_ = {http::status::ok, 11};
        response_.set(http::field::content_type, "application/json");
        response_.body() = answer_;
        response_.prepare_payload();
        http::async_write(stream_, response_,
                          [self = shared_from_this()](beast::error_code error, std::size_t) {
                              if (!error) self->read();
                          });
    }

    beast::tcp_stream stream_;
    beast::flat_buffer buffer_;
    http::request<http::string_body> request_;
    http::response<http::string_body> response_;
    const std::string& answer_;
};

struct Server {
    Server(std::string text, unsigned threads) : answer(std::move(text)) {
        for (unsigned i = 0; i < threads; ++i) {
            contexts.push_back(std::make_unique<asio::io_context>(1));
        }
        acceptor.emplace(*contexts.front(), tcp::endpoint(asio::ip::address_v4::loopback(), 0));
        accept();
        for (const auto& context : contexts) {
            std::thread([&context] {
                const auto guard = asio::make_work_guard(*context);
                context->run();
            }).detach();
        }
    }

    void accept() {
        asio::io_context& context = *contexts[next++ % contexts.size()];
        acceptor->async_accept(context, [&](beast::error_code error, tcp::socket socket) {
            if (error) return;
            asio::post(context, [&, socket = std::move(socket)]() mutable {
                std::make_shared<Connection>(std::move(socket), answer)->read();
            });
            accept();
        });
    }

    const std::string answer;
    std::vector<std::unique_ptr<asio::io_context>> contexts;
    std::optional<tcp::acceptor> acceptor;
    std::size_t next = 0;
};

}  // namespace

std::uint16_t start_bare_server(std::string answer, unsigned threads) {
    static Server& server = *new Server(std::move(answer), threads);  // its threads never end
    return server.acceptor->local_endpoint().port();
}

}  // namespace qv::bench
