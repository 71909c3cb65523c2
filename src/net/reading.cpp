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

std::string_view checked_json_body(const Request& request) {
    if (!is_json(request.header("content-type"))) {
        throw RequestError(415, "Expected request with `Content-Type: application/json`");
    }
    if (request.body_too_large) {
        throw RequestError(413, "Failed to buffer the request body: length limit exceeded");
    }
    return request.body;
}

RequestError body_error(const record::ReadError& error) {
    return error.kind() == record::ReadError::Kind::Syntax
               ? RequestError(400, "Failed to parse the request body as JSON: {}", error.what())
               : RequestError(422, "Failed to deserialize the JSON body into the target type: {}",
                              error.what());
}

std::optional<std::string> read_body_text(const Request& request, std::string_view key) try {
    return record::text_in_body(checked_json_body(request), key);
} catch (const record::ReadError& error) {
    throw body_error(error);
}

}  // namespace qv::net
