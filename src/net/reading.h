#pragma once

#include <string_view>

#include "net/http.h"
#include "net/routes.h"
#include "record/json.h"
#include "record/query.h"

namespace qv::net {

// The request's body once it is known to be JSON of a size that the server takes; else throws
// RequestError.
std::string_view checked_json_body(const Request& request);

// The answer to a body that did not read.
RequestError body_error(const record::ReadError& error);

// The body as a record, or as Json for one that is looked into by key. Throws RequestError.
template <class T>
T read_body(const Request& request) {
    const std::string_view text = checked_json_body(request);
    try {
        return record::from_body<T>(text);
    } catch (const record::ReadError& error) {
        throw body_error(error);
    }
}

// As read_body(), but text after the value is refused too.
template <class T>
T read_strict_body(const Request& request) {
    try {
        return record::from_json<T>(checked_json_body(request));
    } catch (const record::ReadError& error) {
        read_body<T>(request);  // reports an error inside the value, with its path
        throw body_error(error);
    }
}

// The query string as a record. Throws RequestError.
template <class T>
T read_query(const Request& request) {
    try {
        return record::from_query<T>(request.query);
    } catch (const record::ReadError& error) {
        throw RequestError(400, "Failed to deserialize query string: {}", error.what());
    }
}

}  // namespace qv::net
