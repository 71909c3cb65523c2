#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/error.h"

namespace qv::net {

// A request that cannot be taken as it is. Its message is the answer, as plain text.
class RequestError : public Error {
public:
    template <class... Args>
    explicit RequestError(int http_status, fmt::format_string<Args...> text, Args&&... args)
        : Error(fmt::format(text, std::forward<Args>(args)...)), status(http_status) {}

    int status;
};

// What a path holds in place of a pattern's parameters.
class PathValues {
public:
    void add(std::string_view name, std::string_view encoded) {
        values_.push_back({name, encoded});
    }

    // Throw RequestError 400 "Invalid URL: …" when the value is no text or no number.
    std::string text(std::string_view name) const;
    std::int64_t integer(std::string_view name) const;

private:
    std::vector<std::pair<std::string_view, std::string_view>> values_;
};

// Finds the route of a request. A pattern such as "/players/:id/notes" takes any one segment for
// ":id"; where several patterns fit, a fixed segment wins over a parameter.
class Routes {
public:
    static constexpr std::size_t none = static_cast<std::size_t>(-1);

    struct Match {
        std::size_t route = none;     // as counted by add(), from 0
        PathValues values;            // point into the path
        std::string allowed_methods;  // "GET, PUT" when only the method does not fit
    };

    // The texts must outlive the table.
    void add(std::string_view method, std::string_view pattern);
    Match find(std::string_view method, std::string_view path) const;

private:
    struct Route {
        std::string_view method;
        std::vector<std::string_view> segments;
        std::size_t number;
    };
    std::vector<Route> routes_;  // the most particular ones first
};

}  // namespace qv::net
