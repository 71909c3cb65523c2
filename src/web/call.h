#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "net/http.h"
#include "net/reading.h"
#include "net/routes.h"
#include "web/app_state.h"
#include "web/responses.h"

namespace qv::web {

using net::Response;

// The part of a value from an unauthenticated caller that may be logged.
inline std::string_view logged_part(std::string_view value) {
    return value.substr(0, 64);
}

// An API request that has passed its route's guard. The accessors throw the matching error response
// for invalid input; read path values first, then the query, then the body.
struct Call {
    const AppState& app;
    const net::Request& request;
    net::PathValues path;
    Claims claims;  // of the caller; empty on a public route

    Storage& storage() const { return app.storage; }

    std::int64_t id() const { return path.integer("id"); }

    template <class T>
    T query() const {
        return net::read_query<T>(request);
    }
    template <class T>
    T body() const {
        return net::read_body<T>(request);
    }

    // As body(), but text after the JSON value is refused too.
    template <class T>
    T strict_body() const {
        return net::read_strict_body<T>(request);
    }

    bool is_admin() const { return claims.role == "admin"; }

    // The bot of this process; a master has none and answers 503.
    const BotContext& bot() const;

    // The fleet's state (sync/master/master.h); null outside master mode.
    sync::Master* master() const { return app.master; }

    // Writes an audit entry for the caller. A store error is logged and does not fail the request.
    void audit(std::string_view action, std::string detail) const;

    template <class... Args>
    void audit(std::string_view action, fmt::format_string<Args...> detail, Args&&... args) const
        requires(sizeof...(Args) > 0)
    {
        audit(action, fmt::format(detail, std::forward<Args>(args)...));
    }
};

}  // namespace qv::web
