#pragma once

#include <string_view>

#include "net/http.h"
#include "net/routes.h"
#include "record/json.h"
#include "record/query.h"

namespace qv::net {

// The request's body once it is known to be JSON of a size that the server takes; else throws
// Refusal.
std::string_view json_body_of(const Request& request);

// The answer to a body that did not read.
Refusal unreadable_body(const record::ReadError& fault);

// The body as a record, or as Json for one that is looked into by key. Throws Refusal.
template <class T>
T read_body(const Request& request) {
    const std::string_view text = json_body_of(request);
    try {
        return record::from_body<T>(text);
    } catch (const record::ReadError& fault) {
        throw unreadable_body(fault);
    }
}

// The query string as a record. Throws Refusal.
template <class T>
T read_query(const Request& request) {
    try {
        return record::from_query<T>(request.query);
    } catch (const record::ReadError& fault) {
        throw Refusal(400, "Failed to deserialize query string: {}", fault.what());
    }
}

}  // namespace qv::net
