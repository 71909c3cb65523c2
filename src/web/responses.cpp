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
    return status_only(204);
}

net::Response status_only(int status) {
    return {.status = status, .content_type = {}, .body = {}};
}

net::Response command_ok(std::string message) {
    return json(CommandResponse{true, std::move(message)});
}

}  // namespace qv::web
