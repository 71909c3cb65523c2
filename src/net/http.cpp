#include "net/http.h"

#include <algorithm>
#include <boost/beast/http/status.hpp>

#include "base/text.h"

namespace qv::net {

std::string_view find_header(const std::vector<Header>& headers, std::string_view name) {
    for (const Header& header : headers) {
        if (equal_ignoring_ascii_case(header.name, name)) return header.value;
    }
    return {};
}

std::string_view reason_phrase(int status) {
    namespace http = boost::beast::http;
    return http::obsolete_reason(http::int_to_status(static_cast<unsigned>(status)));
}

std::string_view Request::header(std::string_view name) const {
    return find_header(headers, name);
}

void Request::set_target(std::string_view target) {
    const auto mark = target.find('?');
    path = target.substr(0, mark);
    query = mark == std::string_view::npos ? std::string_view() : target.substr(mark + 1);
}

Response Response::text(int status, std::string text) {
    return {status, "text/plain; charset=utf-8", std::move(text)};
}

}  // namespace qv::net
