#pragma once

#include <atomic>
#include <boost/beast/core/flat_buffer.hpp>
#include <boost/beast/http/message.hpp>
#include <boost/beast/http/string_body.hpp>
#include <boost/beast/websocket/stream.hpp>
#include <deque>
#include <mutex>
#include <string>
#include <utility>

#include "net/http.h"
#include "net/loop.h"

namespace qv::net {

namespace beast = boost::beast;

// A websocket over a plain or an encrypted stream. What the other side sends is read, so that its
// pings and its goodbye are answered, and dropped.
template <class Stream>
class WebSocketConnection final : public WebSocket,
                                  public Connection,
                                  public std::enable_shared_from_this<WebSocketConnection<Stream>> {
public:
    using Upgrade = beast::http::request<beast::http::string_body>;

    WebSocketConnection(Stream stream, std::shared_ptr<Loop> loop)
        : loop_(std::move(loop)), stream_(std::move(stream)) {}
    ~WebSocketConnection() override { loop_->remove(this); }

    void accept(const Upgrade& request, std::function<void()> opened) {
        loop_->add(this->shared_from_this());
        stream_.set_option({.handshake_timeout = std::chrono::seconds(30),
                            .idle_timeout = std::chrono::seconds(120),
                            .keep_alive_pings = true});
        stream_.read_message_max(received_limit);
        stream_.auto_fragment(false);
        stream_.async_accept(request, [self = this->shared_from_this(),
                                       opened = std::move(opened)](beast::error_code error) {
            if (error || !self->open_) return self->shut_down();
            opened();
            self->read();
        });
    }

    void send(std::shared_ptr<const std::string> text) override {
        std::lock_guard lock(mutex_);
        if (!open_) return;
        waiting_bytes_ += text->size();
        waiting_.push_back(std::move(text));
        if (waiting_bytes_ > waiting_limit) return close();
        if (waiting_.size() > 1) return;  // the writing that goes on takes it along
        asio::post(loop_->context, [self = this->shared_from_this()] { self->write(); });
    }

    void close() override {
        if (open_.exchange(false)) {
            asio::post(loop_->context, [self = this->shared_from_this()] { self->shut_down(); });
        }
    }

    bool is_open() const override { return open_; }

    void shut_down() override {
        {
            std::lock_guard lock(mutex_);
            open_ = false;
        }
        // Its timer would hold up the end of the loop.
        stream_.set_option({.handshake_timeout = beast::websocket::stream_base::none(),
                            .idle_timeout = beast::websocket::stream_base::none(),
                            .keep_alive_pings = false});
        beast::error_code ignored;
        beast::get_lowest_layer(stream_).close(ignored);
    }

private:
    static constexpr std::size_t received_limit = 64 * 1024;
    static constexpr std::size_t waiting_limit = 1024 * 1024;

    void read() {
        stream_.async_read(buffer_,
                           [self = this->shared_from_this()](beast::error_code error, std::size_t) {
                               if (error) return self->shut_down();
                               self->buffer_.clear();
                               self->read();
                           });
    }

    void write() {
        std::shared_ptr<const std::string> text;
        {
            std::lock_guard lock(mutex_);
            if (!open_) return;
            text = waiting_.front();
        }
        stream_.text(true);
        stream_.async_write(asio::buffer(*text), [self = this->shared_from_this(), text](
                                                     beast::error_code error, std::size_t) {
            if (error) return self->shut_down();
            if (self->written(text->size())) self->write();
        });
    }

    // Whether more waits.
    bool written(std::size_t size) {
        std::lock_guard lock(mutex_);
        waiting_.pop_front();
        waiting_bytes_ -= size;
        return !waiting_.empty();
    }

    const std::shared_ptr<Loop> loop_;
    beast::websocket::stream<Stream> stream_;
    beast::flat_buffer buffer_;
    std::mutex mutex_;
    std::atomic<bool> open_ = true;
    std::deque<std::shared_ptr<const std::string>> waiting_;  // the first is being written
    std::size_t waiting_bytes_ = 0;
};

}  // namespace qv::net
