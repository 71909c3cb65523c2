#pragma once

#include <string_view>

#include "net/http.h"
#include "net/routes.h"
#include "web/route.h"

namespace qv::web {

// Every route of the API.
RouteTable all_routes();

// Dispatches the requests of the web interface's listener.
class Router {
public:
    // The state must outlive the router.
    explicit Router(const AppState& app, RouteTable routes = all_routes());

    Response handle(const net::Request& request) const;

private:
    Response dispatch(const net::Request& request) const;
    Response dispatch_api(const net::Request& request, std::string_view path) const;
    Response open_live_feed(const net::Request& request) const;

    const AppState& app_;
    RouteTable routes_;
    net::Routes paths_;
};

}  // namespace qv::web
