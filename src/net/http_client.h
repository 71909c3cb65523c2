#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "net/http.h"
#include "net/url.h"

namespace qv::net {

// No complete response arrived: the host is unknown, the connection failed, the request timed out
// or was stopped.
class HttpError : public Error {
public:
    using Error::Error;
};

// The announced or received body exceeds the size limit.
class ResponseTooLarge : public HttpError {
public:
    using HttpError::HttpError;
};

// A download failed after its response headers had arrived.
class DownloadInterrupted : public HttpError {
public:
    using HttpError::HttpError;
};

struct HttpResponse {
    int status = 0;
    std::string body;
    std::vector<Header> headers = {};

    bool ok() const { return status >= 200 && status < 300; }
    // The first header with that name, ignoring case; empty if there is none.
    std::string_view header(std::string_view name) const;
    std::optional<std::uint64_t> content_length() const;
    // The code with its standard reason phrase: "404 Not Found".
    std::string status_text() const;
};

struct HttpOptions {
    std::chrono::milliseconds timeout = std::chrono::seconds(30);  // for the whole request
    std::chrono::milliseconds connect_timeout = std::chrono::seconds(10);
    std::size_t size_limit = 8 * 1024 * 1024;  // of a response body; downloads have their own
    int redirects = 0;                         // how many are followed
    bool is_address_secret = false;            // keeps every part of the URL out of HttpError
    std::string user_agent = {};               // none is sent if empty
    std::vector<std::string> headers = {};     // "Name: value", sent with every request
    // If set, replaces the system's certificate authorities.
    std::filesystem::path ca_certificate = {};
    std::filesystem::path client_certificate = {};
    std::filesystem::path client_key = {};
};

// Any callback may throw to abort the download; the exception reaches the caller unchanged.
struct DownloadOptions {
    // Gets the target of each redirect before it is requested.
    std::function<void(const std::string& url)> on_redirect = {};
    // Gets status and headers of a 2xx response once, before any chunk and before the size check.
    std::function<void(const HttpResponse&)> on_response = {};
    // Called after each chunk. `total` is the announced length.
    std::function<void(std::uint64_t received, std::optional<std::uint64_t> total)> on_progress =
        {};
    // No byte beyond the limit reaches the sink.
    std::optional<std::uint64_t> size_limit = {};
    // The download fails when nothing arrives for this long.
    std::chrono::seconds stall_timeout = std::chrono::seconds(120);
    std::stop_token stop = {};
};

// A blocking client for http and https URLs. It is thread-safe and reuses its connections.
// A response with an error status is returned, see HttpResponse::ok(); any other failure throws
// HttpError. A stop request ends a call with HttpError within a second.
class HttpClient {
public:
    // Overrides HttpOptions::timeout for one call.
    using Timeout = std::optional<std::chrono::milliseconds>;
    using Sink = std::function<void(std::string_view chunk)>;

    explicit HttpClient(HttpOptions options = {});
    ~HttpClient();
    HttpClient(HttpClient&&) noexcept;
    HttpClient& operator=(HttpClient&&) noexcept;

    HttpResponse get(const std::string& url, std::stop_token stop = {}, Timeout timeout = {}) const;
    HttpResponse head(const std::string& url, std::stop_token stop = {},
                      Timeout timeout = {}) const;
    HttpResponse post(const std::string& url, std::string_view body,
                      std::string_view content_type = "application/json", std::stop_token stop = {},
                      Timeout timeout = {}) const;

    // Streams the body of a GET to `sink` in constant memory and returns status and headers. The
    // body of a response that is not 2xx is discarded. HttpOptions::timeout covers the whole
    // download, redirects included. Throws ResponseTooLarge, DownloadInterrupted or HttpError.
    HttpResponse download(const std::string& url, const Sink& sink,
                          const DownloadOptions& options = {}) const;

private:
    class HandlePool;
    class Transfer;

    std::unique_ptr<HandlePool> pool_;
};

}  // namespace qv::net
