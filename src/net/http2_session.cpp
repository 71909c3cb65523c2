#include "net/http2_session.h"

#include <nghttp2/nghttp2.h>

#include <utility>

#include "base/error.h"

namespace qv::net {
namespace {

constexpr std::size_t output_batch = 64 * 1024;
constexpr std::size_t header_overhead = 32;  // per header, as HTTP/2 measures a header list

void check_nghttp2(ssize_t result) {
    if (result < 0) throw Error("HTTP/2: {}", nghttp2_strerror(static_cast<int>(result)));
}

std::string_view as_text(const std::uint8_t* data, std::size_t size) {
    return {reinterpret_cast<const char*>(data), size};
}

// The library copies both strings and lower-cases the name.
nghttp2_nv header_field(std::string_view name, std::string_view value) {
    const auto bytes = [](std::string_view text) {
        return reinterpret_cast<std::uint8_t*>(const_cast<char*>(text.data()));
    };
    return {bytes(name), bytes(value), name.size(), value.size(), NGHTTP2_NV_FLAG_NONE};
}

void add_header(Request& request, std::string_view name, std::string_view value) {
    if (name == ":method") {
        request.method = value;
    } else if (name == ":path") {
        request.set_target(value);
    } else if (name == ":authority") {
        request.headers.push_back({"host", std::string(value)});
    } else if (!name.starts_with(':')) {
        request.headers.push_back({std::string(name), std::string(value)});
    }
}

}  // namespace

struct Http2Session::Callbacks {
    static Http2Session& self(void* user) { return *static_cast<Http2Session*>(user); }

    static int on_begin_headers(nghttp2_session*, const nghttp2_frame* frame, void* user) {
        self(user).streams_.try_emplace(frame->hd.stream_id);
        return 0;
    }

    static int on_header(nghttp2_session*, const nghttp2_frame* frame, const std::uint8_t* name,
                         std::size_t name_size, const std::uint8_t* value, std::size_t value_size,
                         std::uint8_t, void* user) {
        Stream* stream = self(user).find_stream(frame->hd.stream_id);
        if (stream == nullptr) return 0;
        stream->header_bytes += name_size + value_size + header_overhead;
        if (stream->header_bytes > self(user).header_limit_) {
            return NGHTTP2_ERR_TEMPORAL_CALLBACK_FAILURE;  // resets the stream
        }
        add_header(stream->request, as_text(name, name_size), as_text(value, value_size));
        return 0;
    }

    static int on_data(nghttp2_session*, std::uint8_t, std::int32_t stream_id,
                       const std::uint8_t* data, std::size_t size, void* user) {
        Stream* stream = self(user).find_stream(stream_id);
        if (stream == nullptr || stream->request.body_too_large) return 0;
        Request& request = stream->request;
        if (request.body.size() + size > self(user).body_limit_) {
            request.body_too_large = true;
            std::string().swap(request.body);  // frees the memory, which clearing would keep
        } else {
            request.body += as_text(data, size);
        }
        return 0;
    }

    static int on_frame(nghttp2_session*, const nghttp2_frame* frame, void* user) {
        const bool ends_request =
            (frame->hd.type == NGHTTP2_HEADERS || frame->hd.type == NGHTTP2_DATA) &&
            (frame->hd.flags & NGHTTP2_FLAG_END_STREAM) != 0;
        Stream* stream = self(user).find_stream(frame->hd.stream_id);
        if (!ends_request || stream == nullptr) return 0;
        stream->is_received = true;
        stream->is_head = stream->request.method == "HEAD";
        self(user).completed_.push_back({frame->hd.stream_id, std::move(stream->request)});
        return 0;
    }

    static int on_stream_close(nghttp2_session*, std::int32_t stream_id, std::uint32_t,
                               void* user) {
        self(user).streams_.erase(stream_id);
        return 0;
    }

    static ssize_t read_body(nghttp2_session*, std::int32_t, std::uint8_t* buffer, std::size_t size,
                             std::uint32_t* flags, nghttp2_data_source* source, void*) {
        std::string_view& body = static_cast<Stream*>(source->ptr)->unsent_body;
        const std::size_t count = body.copy(reinterpret_cast<char*>(buffer), size);
        body.remove_prefix(count);
        if (body.empty()) *flags |= NGHTTP2_DATA_FLAG_EOF;
        return static_cast<ssize_t>(count);
    }

    static nghttp2_session* create_session(Http2Session* owner) {
        nghttp2_session_callbacks* callbacks = nullptr;
        check_nghttp2(nghttp2_session_callbacks_new(&callbacks));
        nghttp2_session_callbacks_set_on_begin_headers_callback(callbacks, on_begin_headers);
        nghttp2_session_callbacks_set_on_header_callback(callbacks, on_header);
        nghttp2_session_callbacks_set_on_data_chunk_recv_callback(callbacks, on_data);
        nghttp2_session_callbacks_set_on_frame_recv_callback(callbacks, on_frame);
        nghttp2_session_callbacks_set_on_stream_close_callback(callbacks, on_stream_close);
        nghttp2_session* session = nullptr;
        const int result = nghttp2_session_server_new(&session, callbacks, owner);
        nghttp2_session_callbacks_del(callbacks);
        check_nghttp2(result);
        return session;
    }
};

Http2Session::Http2Session(std::size_t header_limit, std::size_t body_limit)
    : header_limit_(header_limit),
      body_limit_(body_limit),
      session_(Callbacks::create_session(this), nghttp2_session_del) {
    const nghttp2_settings_entry setting{NGHTTP2_SETTINGS_MAX_CONCURRENT_STREAMS, max_streams};
    check_nghttp2(nghttp2_submit_settings(session_.get(), NGHTTP2_FLAG_NONE, &setting, 1));
}

std::vector<Http2Session::StreamRequest> Http2Session::receive(std::string_view bytes) {
    check_nghttp2(nghttp2_session_mem_recv(
        session_.get(), reinterpret_cast<const std::uint8_t*>(bytes.data()), bytes.size()));
    return std::exchange(completed_, {});
}

void Http2Session::respond(std::int32_t stream_id, Response response) {
    Stream* stream = find_stream(stream_id);
    if (stream == nullptr) return;
    stream->response = std::move(response);
    const Response& stored = stream->response;
    stream->unsent_body = stored.static_body.empty() ? stored.body : stored.static_body;

    const std::string status = std::to_string(stored.status);
    const std::string length = std::to_string(stream->unsent_body.size());
    std::vector<nghttp2_nv> fields{header_field(":status", status)};
    if (!stored.content_type.empty()) {
        fields.push_back(header_field("content-type", stored.content_type));
    }
    if (stored.has_content_length()) fields.push_back(header_field("content-length", length));
    for (const Header& header : stored.headers) {
        fields.push_back(header_field(header.name, header.value));
    }
    const nghttp2_data_provider body{{.ptr = stream}, Callbacks::read_body};
    const bool has_body = !stream->is_head && !stream->unsent_body.empty();
    check_nghttp2(nghttp2_submit_response(session_.get(), stream_id, fields.data(), fields.size(),
                                          has_body ? &body : nullptr));
}

std::string Http2Session::take_output() {
    std::string output;
    while (output.size() < output_batch) {
        const std::uint8_t* data = nullptr;
        const ssize_t size = nghttp2_session_mem_send(session_.get(), &data);
        check_nghttp2(size);
        if (size == 0) break;
        output += as_text(data, static_cast<std::size_t>(size));
    }
    return output;
}

bool Http2Session::is_finished() const {
    return nghttp2_session_want_read(session_.get()) == 0 &&
           nghttp2_session_want_write(session_.get()) == 0;
}

std::size_t Http2Session::unfinished_bytes() const {
    std::size_t bytes = 0;
    for (const auto& [id, stream] : streams_) {
        if (!stream.is_received) bytes += stream.header_bytes + stream.request.body.size();
    }
    return bytes;
}

Http2Session::Stream* Http2Session::find_stream(std::int32_t stream_id) {
    const auto found = streams_.find(stream_id);
    return found != streams_.end() ? &found->second : nullptr;
}

}  // namespace qv::net
