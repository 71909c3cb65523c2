#pragma once

#include <chrono>
#include <cstddef>
#include <filesystem>
#include <memory>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"

namespace qv::net {

// No whole answer arrived: the address is unknown, the connection failed, the time was over, the
// answer was larger than allowed.
class HttpError : public Error {
public:
    using Error::Error;
};

struct HttpResponse {
    int status = 0;
    std::string body;

    bool ok() const { return status >= 200 && status < 300; }
};

struct HttpOptions {
    std::chrono::milliseconds timeout = std::chrono::seconds(30);  // for the whole exchange
    std::chrono::milliseconds connect_timeout = std::chrono::seconds(10);
    std::size_t size_limit = 8 * 1024 * 1024;  // of the answer's body
    int redirects = 0;                         // how many are followed
    bool is_address_secret = false;            // no HttpError then shows any part of a URL
    std::vector<std::string> headers = {};     // "Name: value", sent with every request
    // With a certificate authority of one's own the system's are not trusted.
    std::filesystem::path ca_certificate = {};
    std::filesystem::path client_certificate = {};
    std::filesystem::path client_key = {};
};

// Sends requests and waits for the answers. Any number of threads may use one client at once;
// connections are kept and used again. An answer with an error status is an answer, not a failure:
// see HttpResponse::ok(). Everything else throws HttpError. A stop request ends a waiting call with
// HttpError within a second.
class HttpClient {
public:
    explicit HttpClient(HttpOptions options = {});
    ~HttpClient();
    HttpClient(HttpClient&&) noexcept;
    HttpClient& operator=(HttpClient&&) noexcept;

    HttpResponse get(const std::string& url, std::stop_token stop = {}) const;
    HttpResponse post(const std::string& url, std::string_view body,
                      std::string_view content_type = "application/json",
                      std::stop_token stop = {}) const;

private:
    struct Connections;
    HttpResponse send(const std::string& url, const std::string_view* body,
                      std::string_view content_type, std::stop_token stop) const;

    std::unique_ptr<Connections> connections_;
};

// The text as one part of a URL's path or query.
std::string url_encode(std::string_view text);

}  // namespace qv::net
