#pragma once

#include <chrono>
#include <stop_token>
#include <string>
#include <string_view>

#include "net/http_client.h"
#include "net/tls.h"

namespace qv::sync {

// The HTTPS client of a bot or hub for the master's internal API. Every `path` follows
// "/internal/". Thread-safe.
class MasterHttp {
public:
    MasterHttp(std::string_view master_url, net::TlsFiles tls_files,
               std::chrono::milliseconds timeout);

    const net::TlsFiles& tls_files() const { return tls_files_; }
    std::string url(std::string_view path) const;

    // Throws net::HttpError when no response arrives.
    net::HttpResponse post(std::string_view path, std::string_view json,
                           const std::stop_token& stop = {}) const;
    // These also throw it for the statuses that count as a lost master: 5xx, and 403, which means
    // that the caller's id now belongs to another certificate.
    net::HttpResponse get(std::string_view path, const std::stop_token& stop = {}) const;
    net::HttpResponse deliver(std::string_view path, std::string_view json,
                              const std::stop_token& stop = {}) const;

private:
    const std::string base_url_;
    const net::TlsFiles tls_files_;
    const net::HttpClient http_;
};

}  // namespace qv::sync
