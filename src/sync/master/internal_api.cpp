#include "sync/master/internal_api.h"

#include <utility>

#include "net/http_server.h"
#include "net/listen.h"
#include "sync/master/handlers.h"

namespace qv::sync {
namespace {

using namespace internal;

struct Route {
    std::string_view method;
    std::string_view path;
    Response (*handler)(const Call& call);
};

constexpr Route routes[] = {
    {"POST", "/internal/register", handle_register},
    {"POST", "/internal/heartbeat", handle_heartbeat},
    {"POST", "/internal/events", handle_events},
    {"POST", "/internal/penalties", handle_penalty_sync},
    {"POST", "/internal/players", handle_player_sync},
    {"GET", "/internal/config/:server_id", handle_get_config},
    {"PUT", "/internal/config/:server_id", handle_put_config},
    {"GET", "/internal/bans", handle_get_global_bans},
    {"GET", "/internal/ws", handle_ws},
    {"GET", "/internal/requests/:server_id", handle_poll_requests},
    {"POST", "/internal/responses", handle_client_response},
    {"POST", "/internal/hub/register", handle_hub_register},
    {"POST", "/internal/hub/heartbeat", handle_hub_heartbeat},
    {"GET", "/internal/hub/actions/:hub_id", handle_poll_hub_actions},
    {"POST", "/internal/hub/responses", handle_hub_response},
    {"POST", "/internal/hub/progress", handle_hub_progress},
    {"POST", "/internal/hub/mint-client-cert", handle_mint_client_cert},
};

constexpr std::size_t message_limit = 2 * 1024 * 1024;

}  // namespace

void internal::fail_on_store_error(std::string_view message,
                                   const std::function<void()>& operation) {
    try {
        operation();
    } catch (const StorageError& error) {
        log::error(message, {{"error", error.what()}});
        throw net::RequestError(500, "");
    }
}

InternalApi::InternalApi(Master& master, InternalApiOptions options)
    : master_(master), options_(std::move(options)) {
    for (const Route& route : routes) paths_.add(route.method, route.path);
}

Response InternalApi::answer(const net::Request& request) const {
    net::Routes::Match match = paths_.find(request.method, request.path);
    if (match.route == net::Routes::none) {
        if (match.allowed_methods.empty()) return empty(404);
        return {405, {}, {}, {{"Allow", match.allowed_methods}}};
    }
    const std::size_t hash = std::hash<std::string>()(request.certificate);
    std::mutex& registration_mutex = registration_mutexes_[hash % registration_mutexes_.size()];
    try {
        return routes[match.route].handler(
            {master_, options_, registration_mutex, request, std::move(match.values)});
    } catch (const Forbidden&) {
        return empty(403);
    } catch (const net::RequestError& error) {
        return Response::text(error.status, error.what());
    } catch (const StorageError& error) {
        log::error("Request failed", {{"path", request.path}, {"error", error.what()}});
        return empty(500);
    }
}

std::unique_ptr<net::HttpServer> InternalApi::listen() const {
    const MasterSection& config = options_.config;
    const std::string address = net::address_text(config.bind_address, config.port);
    auto server = std::make_unique<net::HttpServer>(
        net::ServerOptions{.name = "sync",
                           .address = address,
                           .tls = net::TlsFiles{config.tls_cert, config.tls_key, config.ca_cert},
                           .body_limit = message_limit,
                           .websocket_message_limit = message_limit},
        [this](const net::Request& request) { return answer(request); });
    log::info("Master internal API starting (mTLS)",
              {{"addr", net::address_text(config.bind_address, server->port())}});
    return server;
}

std::string master_sync_url(const std::string& public_ip, const MasterSection& config) {
    return "https://" + net::address_text(public_ip, config.port);
}

}  // namespace qv::sync
