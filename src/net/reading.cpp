#include "net/reading.h"

#include "base/text.h"

namespace qv::net {
namespace {

bool is_json(std::string_view content_type) {
    const std::string kind = lower(trim(content_type.substr(0, content_type.find(';'))));
    return kind == "application/json" ||
           (kind.starts_with("application/") && kind.ends_with("+json"));
}

}  // namespace

std::string_view json_body_of(const Request& request) {
    if (!is_json(request.header("content-type"))) {
        throw Refusal(415, "Expected request with `Content-Type: application/json`");
    }
    if (request.body_too_large) throw Refusal(413, "Request body is too large");
    return request.body;
}

Refusal unreadable_body(const record::ReadError& fault) {
    return fault.fault() == record::ReadError::Fault::Syntax
               ? Refusal(400, "Failed to parse the request body as JSON: {}", fault.what())
               : Refusal(422, "Failed to deserialize the JSON body into the target type: {}",
                         fault.what());
}

}  // namespace qv::net
