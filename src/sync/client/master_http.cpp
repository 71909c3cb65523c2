#include "sync/client/master_http.h"

namespace qv::sync {
namespace {

net::HttpResponse require_master(net::HttpResponse response) {
    if (response.status >= 500 || response.status == 403) {
        throw net::HttpError("master answered {}", response.status_text());
    }
    return response;
}

}  // namespace

MasterHttp::MasterHttp(std::string_view master_url, net::TlsFiles tls_files,
                       std::chrono::milliseconds timeout)
    : base_url_(master_url.substr(0, master_url.find_last_not_of('/') + 1)),
      tls_files_(std::move(tls_files)),
      http_({.timeout = timeout,
             .ca_certificate = tls_files_.ca_certificate,
             .client_certificate = tls_files_.certificate,
             .client_key = tls_files_.key}) {}

std::string MasterHttp::url(std::string_view path) const {
    return fmt::format("{}/internal/{}", base_url_, path);
}

net::HttpResponse MasterHttp::get(std::string_view path, const std::stop_token& stop) const {
    return require_master(http_.get(url(path), stop));
}

net::HttpResponse MasterHttp::post(std::string_view path, std::string_view json,
                                   const std::stop_token& stop) const {
    return http_.post(url(path), json, "application/json", stop);
}

net::HttpResponse MasterHttp::deliver(std::string_view path, std::string_view json,
                                      const std::stop_token& stop) const {
    return require_master(post(path, json, stop));
}

}  // namespace qv::sync
