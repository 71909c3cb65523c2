#include "net/http.h"

#include <algorithm>

#include "base/text.h"

namespace qv::net {

std::string_view Request::header(std::string_view name) const {
    const auto found = std::ranges::find_if(headers, [&](const Header& header) {
        return equal_ignoring_ascii_case(header.name, name);
    });
    return found == headers.end() ? std::string_view() : found->value;
}

Response Response::text(int status, std::string text) {
    return {status, "text/plain; charset=utf-8", std::move(text)};
}

}  // namespace qv::net
