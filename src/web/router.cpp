#include "web/router.h"

#include <fmt/chrono.h>

#include <ctime>
#include <utility>

#include "base/log.h"
#include "sync/master/master.h"
#include "web/interface_files.h"

namespace qv::web {
namespace {

constexpr std::string_view api_root = "/api/v1";

// Throws Failure unless the caller passes the guard.
Claims authorize(const Tokens& tokens, const net::Request& request, Guard guard) {
    if (guard == Guard::Anyone) return {};
    constexpr std::string_view scheme = "Bearer ";
    const std::string_view authorization = request.header("authorization");
    if (!authorization.starts_with(scheme)) {
        throw Failure(401, "Missing or invalid Authorization header");
    }
    auto claims = tokens.check(authorization.substr(scheme.size()));
    if (!claims) throw Failure(401, "Invalid or expired token");
    if (guard == Guard::AdminOnly && claims->role != "admin") {
        throw Failure(403, "Admin access required");
    }
    return *std::move(claims);
}

struct LiveFeedQuery {
    std::string token;

    QV_RECORD(LiveFeedQuery,
              QV_FIELD(token).defaulted());
};

}  // namespace

Router::Router(const AppState& app, RouteTable routes) : app_(app), routes_(routes) {
    for (const Route& route : routes_) paths_.add(route.method, route.path);
}

Response Router::handle(const net::Request& request) const {
    Response response = dispatch(request);
    if (response.status == 500) {
        log::error("Request failed",
                   {{"method", request.method}, {"path", request.path}, {"body", response.body}});
    }
    // Some responses echo the request, so browsers must not sniff them as HTML.
    response.headers.push_back({"X-Content-Type-Options", "nosniff"});
    // The interface judges the age of a heartbeat by this clock, not by the browser's.
    response.headers.push_back(
        {"Date", fmt::format("{:%a, %d %b %Y %T} GMT", fmt::gmtime(std::time(nullptr)))});
    return response;
}

Response Router::dispatch(const net::Request& request) const try {
    const std::string_view path = request.path;
    if (path == "/ws") return open_live_feed(request);
    if (!path.starts_with("/api/")) return interface_file(request);
    return dispatch_api(request, path.starts_with(api_root) ? path.substr(api_root.size()) : "");
} catch (const CommandFailure& failure) {
    return json(CommandResponse{false, failure.what()}, failure.status);
} catch (const Failure& failure) {
    return json({{"error", failure.what()}}, failure.status);
} catch (const sync::NoAnswer& error) {
    return json({{"error", error.what()}}, 504);
} catch (const net::RequestError& error) {
    return Response::text(error.status, error.what());
} catch (const Error& failure) {
    return json({{"error", failure.what()}}, 500);
}

Response Router::dispatch_api(const net::Request& request, std::string_view path) const {
    net::Routes::Match match = paths_.find(request.method == "HEAD" ? "GET" : request.method, path);
    if (match.route == net::Routes::none) {
        if (match.allowed_methods.empty()) throw Failure(404, "Not found");
        Response response = json({{"error", "Method not allowed"}}, 405);
        response.headers.push_back({"Allow", match.allowed_methods});
        return response;
    }
    const Route& route = routes_[match.route];
    Claims claims = authorize(app_.tokens, request, route.guard);
    return route.handler({app_, request, std::move(match.values), std::move(claims)});
}

Response Router::open_live_feed(const net::Request& request) const {
    const auto claims = app_.tokens.check(net::read_query<LiveFeedQuery>(request).token);
    if (!claims) throw net::RequestError(401, "Unauthorized");
    Response response;
    response.websocket = [&feed = app_.live_feed,
                          account = *claims](std::shared_ptr<net::WebSocket> connection) {
        feed.add(std::move(connection), account);
    };
    return response;
}

}  // namespace qv::web
