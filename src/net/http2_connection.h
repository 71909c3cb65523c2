#pragma once

#include <array>
#include <boost/asio/write.hpp>
#include <boost/beast/core/stream_traits.hpp>
#include <memory>
#include <string>
#include <string_view>
#include <utility>

#include "base/error.h"
#include "net/http2_session.h"
#include "net/loop.h"

namespace qv::net {

// A connection whose client opened with the HTTP/2 preface. The handlers of its streams run
// concurrently on the worker pool; everything else happens on the loop's thread.
template <class Stream>
class Http2Connection final : public Connection,
                              public std::enable_shared_from_this<Http2Connection<Stream>> {
public:
    Http2Connection(Stream stream, Peer peer, Service& service, std::shared_ptr<Loop> loop)
        : service_(service),
          loop_(std::move(loop)),
          stream_(std::move(stream)),
          peer_(std::move(peer)),
          session_(header_size_limit, service.options.body_limit) {}
    ~Http2Connection() override { loop_->remove(this); }

    // `received` is what has been read so far, beginning with the preface.
    void start(std::string_view received) {
        loop_->add(this->shared_from_this());
        on_received(received);
    }

    void shut_down() override {
        closed_ = true;
        boost::system::error_code ignored;
        boost::beast::get_lowest_layer(stream_).close(ignored);
    }

private:
    // A handler keeps running when the client resets its stream, so the stream limit alone does not
    // bound the handlers.
    static constexpr std::size_t max_handlers = 4 * Http2Session::max_streams;

    void on_received(std::string_view bytes) {
        advance([&] {
            for (auto& [stream_id, request] : session_.receive(bytes)) {
                dispatch(stream_id, std::move(request));
            }
        });
        if (closed_) return;
        stream_.async_read_some(
            asio::buffer(input_),
            [self = this->shared_from_this()](boost::system::error_code error, std::size_t size) {
                error ? self->shut_down() : self->on_received({self->input_.data(), size});
            });
    }

    void dispatch(std::int32_t stream_id, Request request) {
        if (++running_handlers_ > max_handlers) throw Error("too many concurrent requests");
        const std::size_t size = request.body.size();
        dispatched_bytes_ += size;
        service_.pool->submit([self = this->shared_from_this(), stream_id, size,
                               request = std::move(request)]() mutable {
            Response response = self->service_.run_handler(request, self->peer_);
            if (response.websocket) response = not_an_upgrade();
            asio::post(self->loop_->context, [self, stream_id, size,
                                              response = std::move(response)]() mutable {
                --self->running_handlers_;
                self->dispatched_bytes_ -= size;
                self->advance([&] { self->session_.respond(stream_id, std::move(response)); });
            });
        });
    }

    // Applies a step to the session and sends the output that results.
    template <class Step>
    void advance(Step step) {
        if (closed_) return;
        try {
            step();
            running_handlers_ > 0 ? clear_deadline() : set_deadline(service_.options.idle);
            update_slot();
            write_output();
        } catch (const Error& error) {
            log_connection_error(peer_, error.what());
            shut_down();
        }
    }

    // A running handler does not protect a connection that also has unfinished requests, or one
    // slow request would exempt all its other streams from the limit.
    void update_slot() {
        const std::size_t unfinished = session_.unfinished_bytes();
        running_handlers_ > 0 && unfinished == 0 ? slot->set_busy() : slot->set_waiting();
        slot->set_buffered_bytes(unfinished + dispatched_bytes_);
    }

    void write_output() {
        if (!output_.empty()) return;  // a write is in progress
        output_ = session_.take_output();
        if (output_.empty()) {
            if (session_.is_finished()) shut_down();
            return;
        }
        asio::async_write(
            stream_, asio::buffer(std::as_const(output_)),
            [self = this->shared_from_this()](boost::system::error_code error, std::size_t) {
                error ? self->shut_down() : self->advance([&] { self->output_.clear(); });
            });
    }

    Service& service_;
    const std::shared_ptr<Loop> loop_;
    Stream stream_;
    const Peer peer_;
    Http2Session session_;
    std::array<char, 16 * 1024> input_{};
    std::string output_;
    std::size_t running_handlers_ = 0;
    std::size_t dispatched_bytes_ = 0;  // of the bodies that those handlers hold
    bool closed_ = false;
};

}  // namespace qv::net
