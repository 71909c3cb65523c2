#include "net/routes.h"

#include <algorithm>
#include <optional>

#include "base/text.h"

namespace qv::net {
namespace {

bool is_parameter(std::string_view segment) {
    return segment.starts_with(':');
}

bool matches(const std::vector<std::string_view>& pattern,
             const std::vector<std::string_view>& path) {
    return std::ranges::equal(
        pattern, path, [](std::string_view expected, std::string_view actual) {
            return is_parameter(expected) ? !actual.empty() : expected == actual;
        });
}

}  // namespace

std::string PathValues::text(std::string_view name) const {
    const auto value =
        std::ranges::find(values_, name, [](const auto& each) { return each.first; });
    if (value == values_.end()) throw Error("the route has no parameter {}", name);
    std::string decoded = percent_decode(value->second);
    if (!is_utf8(decoded)) throw RequestError(400, "Invalid URL: `{}` is not valid UTF-8", name);
    return decoded;
}

std::int64_t PathValues::integer(std::string_view name) const {
    const std::string digits = text(name);
    const auto number = parse_number<std::int64_t>(digits);
    if (!number) throw RequestError(400, "Invalid URL: `{}` is not an integer: {}", name, digits);
    return *number;
}

void Routes::add(std::string_view method, std::string_view pattern) {
    Route route{method, split(pattern, '/'), routes_.size()};
    const auto parameters = [](const Route& each) {
        std::vector<bool> is_parameter_at;
        for (const std::string_view segment : each.segments)
            is_parameter_at.push_back(is_parameter(segment));
        return is_parameter_at;
    };
    routes_.insert(std::ranges::upper_bound(routes_, parameters(route), {}, parameters),
                   std::move(route));
}

Routes::Match Routes::find(std::string_view method, std::string_view path) const {
    const std::vector<std::string_view> segments = split(path, '/');
    Match match;
    for (const Route& route : routes_) {
        if (!matches(route.segments, segments)) continue;
        if (route.method == method) {
            match.route = route.number;
            match.allowed_methods.clear();
            for (std::size_t i = 0; i < segments.size(); ++i) {
                const std::string_view name = route.segments[i];
                if (is_parameter(name)) match.values.add(name.substr(1), segments[i]);
            }
            return match;
        }
        if (match.allowed_methods.find(route.method) != std::string::npos) continue;
        if (!match.allowed_methods.empty()) match.allowed_methods += ", ";
        match.allowed_methods += route.method;
    }
    return match;
}

}  // namespace qv::net
