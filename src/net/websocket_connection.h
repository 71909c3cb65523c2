#pragma once

#include <atomic>
#include <boost/beast/core/buffers_to_string.hpp>
#include <boost/beast/core/flat_buffer.hpp>
#include <boost/beast/http/message.hpp>
#include <boost/beast/http/string_body.hpp>
#include <boost/beast/websocket/stream.hpp>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <string>
#include <utility>

#include "base/log.h"
#include "base/text.h"
#include "base/time.h"
#include "net/http.h"
#include "net/loop.h"

namespace qv::net {

namespace beast = boost::beast;

// A websocket over a plain or an encrypted stream. All I/O happens on the loop's thread; the
// application's callbacks run on the worker pool, and no message is read while one of them runs.
template <class Stream>
class WebSocketConnection final : public WebSocket,
                                  public Connection,
                                  public std::enable_shared_from_this<WebSocketConnection<Stream>> {
public:
    using Upgrade = beast::http::request<beast::http::string_body>;

    WebSocketConnection(Stream stream, Service& service, std::shared_ptr<Loop> loop)
        : service_(service), loop_(std::move(loop)), stream_(std::move(stream)) {}
    ~WebSocketConnection() override { loop_->remove(this); }

    void accept(const Upgrade& request, std::function<void(std::shared_ptr<WebSocket>)> opened) {
        loop_->add(this->shared_from_this());
        stream_.set_option({.handshake_timeout = std::chrono::seconds(30),
                            .idle_timeout = service_.options.websocket_idle,
                            .keep_alive_pings = true});
        stream_.read_message_max(service_.options.websocket_message_limit);
        stream_.auto_fragment(false);
        stream_.control_callback([this](beast::websocket::frame_type type, std::string_view data) {
            if (type == beast::websocket::frame_type::pong) on_pong(data);
        });
        stream_.async_accept(request, [self = this->shared_from_this(),
                                       opened = std::move(opened)](beast::error_code error) {
            if (error) return self->shut_down();
            self->run_callback([self, opened] { opened(self); });
        });
    }

    void set_receiver(std::unique_ptr<Receiver> receiver) override {
        receiver_ = std::move(receiver);
    }

    void send(std::shared_ptr<const std::string> text) override {
        std::lock_guard lock(mutex_);
        if (!open_) return;
        if (queued_bytes_ + text->size() > max_queued_bytes) return close();
        enqueue(std::move(text));
    }

    bool send_for(std::shared_ptr<const std::string> text, std::chrono::nanoseconds wait) override {
        std::unique_lock lock(mutex_);
        const bool ready = queue_changed_.wait_until(lock, deadline_after(wait), [&] {
            return !open_ ||
                   (queue_.size() < max_queued_messages && queued_bytes_ < max_queued_bytes);
        });
        if (!ready || !open_) return false;
        enqueue(std::move(text));
        return true;
    }

    bool confirm_delivery(std::chrono::nanoseconds wait) override {
        std::unique_lock lock(mutex_);
        if (!open_) return false;
        const std::uint64_t ping = ++last_ping_;
        enqueue(std::make_shared<const std::string>(std::to_string(ping)), Frame::Kind::Ping);
        queue_changed_.wait_until(lock, deadline_after(wait),
                                  [&] { return !open_ || last_pong_ >= ping; });
        if (last_pong_ >= ping) return true;
        discard_unsent_ = true;
        close();
        // The reset must be sent before the caller reports a failure. A pong counts until then.
        queue_changed_.wait_until(lock, deadline_after(wait), [&] { return shut_down_; });
        return last_pong_ >= ping;
    }

    void close() override {
        if (open_.exchange(false)) {
            asio::post(loop_->context, [self = this->shared_from_this()] { self->shut_down(); });
        }
    }

    bool is_open() const override { return open_; }

    void shut_down() override {
        // A running timer would delay the end of the loop.
        stream_.set_option({.handshake_timeout = beast::websocket::stream_base::none(),
                            .idle_timeout = beast::websocket::stream_base::none(),
                            .keep_alive_pings = false});
        beast::error_code ignored;
        auto& socket = beast::get_lowest_layer(stream_);
        if (discard_unsent_) socket.set_option(asio::socket_base::linger(true, 0), ignored);
        socket.close(ignored);

        std::lock_guard lock(mutex_);
        open_ = false;
        queue_changed_.notify_all();
        if (std::exchange(shut_down_, true) || in_callback_ || !receiver_) return;
        service_.pool->submit([self = this->shared_from_this()] { self->report_closed(); });
    }

private:
    struct Frame {
        enum class Kind { Text, Ping };

        std::shared_ptr<const std::string> data;
        Kind kind = Kind::Text;
    };

    static constexpr std::size_t max_queued_bytes = 1024 * 1024;
    static constexpr std::size_t max_queued_messages = 256;
    static constexpr std::size_t read_size = 64 * 1024;

    void read() {
        stream_.async_read_some(
            buffer_, read_size,
            [self = this->shared_from_this()](beast::error_code error, std::size_t) {
                error ? self->shut_down() : self->on_read();
            });
    }

    // An unfinished message counts like an unfinished request body.
    void on_read() {
        const bool is_done = stream_.is_message_done();
        is_done ? slot->set_busy() : slot->set_waiting();
        slot->set_buffered_bytes(is_done ? 0 : buffer_.size());
        is_done ? on_message() : read();
    }

    void on_message() {
        std::string data = beast::buffers_to_string(buffer_.data());
        buffer_ = {};  // an idle connection keeps no memory of a large message
        if (shut_down_) return;
        if (!receiver_) return read();
        run_callback([this, data = std::move(data), is_text = stream_.got_text()] {
            receiver_->on_message(data, is_text);
        });
    }

    void on_pong(std::string_view data) {
        std::lock_guard lock(mutex_);
        const std::uint64_t ping = parse_number<std::uint64_t>(data).value_or(0);
        if (ping > last_pong_ && ping <= last_ping_) last_pong_ = ping;
        queue_changed_.notify_all();
    }

    // Runs the callback on a worker, then reads on. The pool may be gone after shut_down(), so a
    // worker that finds the connection shut down reports that itself.
    void run_callback(std::function<void()> callback) {
        std::lock_guard lock(mutex_);
        if (shut_down_) return;
        in_callback_ = true;
        service_.pool->submit([self = this->shared_from_this(), callback = std::move(callback)] {
            self->call(callback);
            std::unique_lock worker_lock(self->mutex_);
            self->in_callback_ = false;
            if (!self->shut_down_)
                return asio::post(self->loop_->context, [self] { self->read(); });
            worker_lock.unlock();
            self->report_closed();
        });
    }

    void report_closed() {
        if (const auto receiver = std::move(receiver_)) call([&] { receiver->on_closed(); });
    }

    void call(const std::function<void()>& callback) {
        try {
            callback();
        } catch (const std::exception& error) {
            log::error("Websocket handler failed", {{"error", error.what()}});
            close();
        }
    }

    // With the lock held.
    void enqueue(std::shared_ptr<const std::string> data,
                 typename Frame::Kind kind = Frame::Kind::Text) {
        queued_bytes_ += data->size();
        queue_.push_back({std::move(data), kind});
        if (queue_.size() > 1) return;  // the write in progress continues with it
        asio::post(loop_->context, [self = this->shared_from_this()] { self->write(); });
    }

    void write() {
        Frame frame;
        {
            std::lock_guard lock(mutex_);
            if (!open_) return;
            frame = queue_.front();
        }
        auto written = [self = this->shared_from_this(), frame](beast::error_code error, auto...) {
            if (error) return self->shut_down();
            if (self->pop_written()) self->write();
        };
        if (frame.kind == Frame::Kind::Ping) {
            return stream_.async_ping(frame.data->c_str(), std::move(written));
        }
        stream_.text(true);
        stream_.async_write(asio::buffer(*frame.data), std::move(written));
    }

    // Returns whether more is queued.
    bool pop_written() {
        std::lock_guard lock(mutex_);
        queued_bytes_ -= queue_.front().data->size();
        queue_.pop_front();
        queue_changed_.notify_all();
        return !queue_.empty();
    }

    Service& service_;
    const std::shared_ptr<Loop> loop_;
    beast::websocket::stream<Stream, false> stream_;
    beast::flat_buffer buffer_;
    std::unique_ptr<Receiver> receiver_;  // belongs to the worker while a callback runs
    std::atomic<bool> open_ = true;
    std::atomic<bool> discard_unsent_ = false;

    std::mutex mutex_;  // guards all that follows
    std::condition_variable queue_changed_;
    std::deque<Frame> queue_;  // the first is being written
    std::size_t queued_bytes_ = 0;
    std::uint64_t last_ping_ = 0;
    std::uint64_t last_pong_ = 0;
    bool in_callback_ = false;
    bool shut_down_ = false;  // written only on the loop's thread
};

}  // namespace qv::net
