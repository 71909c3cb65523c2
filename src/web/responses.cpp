#include "web/responses.h"

namespace qv::web {

net::Response json(const Json& value, int status) {
    return json_body(record::to_json(value), status);
}

net::Response json_body(std::string text, int status) {
    return {status, "application/json", std::move(text)};
}

net::Response ok() {
    return json({{"status", "ok"}});
}

net::Response no_content() {
    return {.status = 204, .content_type = {}, .body = {}};
}

}  // namespace qv::web
