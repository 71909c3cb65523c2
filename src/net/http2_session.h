#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "net/http.h"

struct nghttp2_session;

namespace qv::net {

// The server side of one HTTP/2 connection, without any I/O: bytes in, requests out; responses in,
// bytes out. Not thread-safe.
class Http2Session {
public:
    // The first line of the client's connection preface.
    static constexpr std::string_view preface_line = "PRI * HTTP/2.0";
    static constexpr std::uint32_t max_streams = 32;

    struct StreamRequest {
        std::int32_t stream_id;
        Request request;  // without the peer's details
    };

    Http2Session(std::size_t header_limit, std::size_t body_limit);
    Http2Session(const Http2Session&) = delete;
    Http2Session& operator=(const Http2Session&) = delete;

    // Returns the requests that these bytes complete. Throws Error when the connection must close.
    std::vector<StreamRequest> receive(std::string_view bytes);
    // Does nothing if the client has reset the stream.
    void respond(std::int32_t stream_id, Response response);
    // The next bytes to send; empty if there are none for now. Throws Error.
    std::string take_output();
    // True once the session has ended and all its output has been taken.
    bool is_finished() const;
    // The size of the headers and bodies of the requests that are still being received.
    std::size_t unfinished_bytes() const;

private:
    struct Stream {
        Request request;
        std::size_t header_bytes = 0;
        bool is_received = false;  // `request` has been handed out
        bool is_head = false;
        Response response;
        std::string_view unsent_body;  // points into `response`
    };
    struct Callbacks;

    Stream* find_stream(std::int32_t stream_id);

    const std::size_t header_limit_;
    const std::size_t body_limit_;
    std::map<std::int32_t, Stream> streams_;
    std::vector<StreamRequest> completed_;
    std::unique_ptr<nghttp2_session, void (*)(nghttp2_session*)> session_;
};

}  // namespace qv::net
