#pragma once

#include <span>
#include <string_view>

#include "net/http.h"
#include "net/routes.h"
#include "web/call.h"

namespace qv::web {

// Who is let in. AuthUser admits everyone who has signed in, AdminOnly those with the role "admin".
enum class Guard { Anyone, AuthUser, AdminOnly };

struct Route {
    std::string_view method;
    std::string_view path;  // below "/api/v1"; ":id" stands for any one segment
    Guard guard;
    Response (*handler)(const Call& call);
};

// Every route of the API.
std::span<const Route> all_routes();

// Answers the requests of the web interface's listener.
class Router {
public:
    // The application must outlive the router.
    explicit Router(const AppState& app, std::span<const Route> routes = all_routes());

    Response answer(const net::Request& request) const;

private:
    Response answer_or_refuse(const net::Request& request) const;
    Response answer_api(const net::Request& request, std::string_view path) const;
    Response open_live_feed(const net::Request& request) const;

    const AppState& app_;
    std::span<const Route> routes_;
    net::Routes paths_;
};

}  // namespace qv::web
