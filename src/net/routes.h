#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/error.h"

namespace qv::net {

// An invalid request. The message becomes the plain-text response.
class RequestError : public Error {
public:
    template <class... Args>
    explicit RequestError(int http_status, fmt::format_string<Args...> text, Args&&... args)
        : Error(fmt::format(text, std::forward<Args>(args)...)), status(http_status) {}

    int status;
};

// The values of a route's path parameters.
class PathValues {
public:
    void add(std::string_view name, std::string_view encoded) {
        values_.push_back({name, encoded});
    }

    // These throw RequestError 400 "Invalid URL: …" when the value is not UTF-8 or not an integer.
    std::string text(std::string_view name) const;
    std::int64_t integer(std::string_view name) const;

private:
    std::vector<std::pair<std::string_view, std::string_view>> values_;
};

// Finds the route of a request. In a pattern such as "/players/:id/notes", ":id" matches any one
// segment. If several patterns match, a literal segment wins over a parameter.
class Routes {
public:
    static constexpr std::size_t none = static_cast<std::size_t>(-1);

    struct Match {
        std::size_t route = none;     // index in the order of add() calls
        PathValues values;            // point into the path
        std::string allowed_methods;  // "GET, PUT" when only the method does not match
    };

    // The strings must outlive this object.
    void add(std::string_view method, std::string_view pattern);
    Match find(std::string_view method, std::string_view path) const;

private:
    struct Route {
        std::string_view method;
        std::vector<std::string_view> segments;
        std::size_t number;
    };
    std::vector<Route> routes_;  // the most specific first
};

}  // namespace qv::net
