#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

namespace qv::net {

struct Header {
    std::string name;
    std::string value;
};

// The value of the first header with that name, ignoring case; empty if there is none.
std::string_view find_header(const std::vector<Header>& headers, std::string_view name);

// The standard reason phrase of a status code: "Not Found".
std::string_view reason_phrase(int status);

// A fully read request.
struct Request {
    std::string method = {};
    std::string path = {};   // as sent, percent-encoded
    std::string query = {};  // what follows the "?", as sent
    std::vector<Header> headers = {};
    std::string body = {};
    bool body_too_large = false;  // the body exceeded the limit and is incomplete

    std::string peer_address = {};  // "192.0.2.7"
    std::uint16_t peer_port = 0;
    std::string certificate = {};  // fingerprint of the caller's certificate; empty without TLS

    // Requested when the server stops. A handler that waits must observe it.
    std::stop_token stop = {};

    // The first header with that name, ignoring case; empty if there is none.
    std::string_view header(std::string_view name) const;
    // Sets path and query from a request target such as "/a?b=c".
    void set_target(std::string_view target);
};

// The server's end of an open websocket.
class WebSocket {
public:
    // Handles what the peer sends. The calls come one at a time and in order, on threads that may
    // wait. on_closed() is the last call, after which the receiver is destroyed.
    class Receiver {
    public:
        virtual ~Receiver() = default;
        virtual void on_message(const std::string& data, bool is_text) = 0;
        virtual void on_closed() = 0;
    };

    virtual ~WebSocket() = default;

    // Call only from Response::websocket. Without a receiver, incoming messages are dropped.
    virtual void set_receiver(std::unique_ptr<Receiver> receiver) = 0;

    // Queues a text frame and returns at once. A peer that reads too slowly is disconnected. Does
    // nothing when the connection is closed.
    virtual void send(std::shared_ptr<const std::string> text) = 0;
    // Queues a text frame, waiting at most that long while the queue is full. False when it stays
    // full or the connection is closed.
    virtual bool send_for(std::shared_ptr<const std::string> text,
                          std::chrono::nanoseconds wait) = 0;
    // Pings behind what is queued and waits for the pong, which shows that the peer has read it
    // all. Without one in time, the connection is reset; the peer can still read what had reached
    // its host. Do not call it from the receiver.
    virtual bool confirm_delivery(std::chrono::nanoseconds wait) = 0;
    // Closes the connection; what is queued may be lost.
    virtual void close() = 0;
    virtual bool is_open() const = 0;
};

struct Response {
    int status = 200;
    std::string content_type;
    std::string body;
    std::vector<Header> headers = {};
    std::string_view static_body = {};  // replaces `body`; must have static lifetime

    // If set, the connection is upgraded to a websocket, which this receives once it is open.
    std::function<void(std::shared_ptr<WebSocket>)> websocket = {};

    bool has_content_length() const { return status != 204 && status != 304; }

    static Response text(int status, std::string text);
};

}  // namespace qv::net
