#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "net/http.h"
#include "net/routes.h"
#include "record/json.h"
#include "record/partial_json.h"
#include "record/query.h"

namespace qv::net {

// The request's body. Throws RequestError unless it is declared as JSON and within the size limit.
std::string_view checked_json_body(const Request& request);

// The error response for a body that could not be parsed.
RequestError body_error(const record::ReadError& error);

// Parses the body into a record or into Json. Throws RequestError.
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

// These two parse only a part of the body, for a caller who may still be refused: see
// record/partial_json.h. They throw RequestError.
template <class Head>
Head read_body_head(const Request& request) try {
    return record::from_body_head<Head>(checked_json_body(request));
} catch (const record::ReadError& error) {
    throw body_error(error);
}
std::optional<std::string> read_body_text(const Request& request, std::string_view key);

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
