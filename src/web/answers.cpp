#include "web/answers.h"

namespace qv::web {

std::string json_text(const Json& value) {
    return value.dump(-1, ' ', false, Json::error_handler_t::replace);
}

net::Response json(const Json& value, int status) {
    return json_body(json_text(value), status);
}

net::Response json_body(std::string text, int status) {
    return {status, "application/json", std::move(text)};
}

}  // namespace qv::web
