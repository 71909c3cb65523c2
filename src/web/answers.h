#pragma once

#include <optional>
#include <string>
#include <utility>

#include "base/error.h"
#include "net/http.h"
#include "record/value.h"

namespace qv::web {

// A request that a handler refuses or cannot carry out: answered with the status and
// {"error": message}. Any other Error that leaves a handler counts as status 500.
class Failure : public Error {
public:
    Failure(int answer_status, const std::string& message)
        : Error(message), status(answer_status) {}

    int status;
};

net::Response json(const Json& value, int status = 200);
// For a text that is JSON already.
net::Response json_body(std::string text, int status = 200);

template <class T>
Json or_null(const std::optional<T>& value) {
    return value ? Json(*value) : Json();
}

}  // namespace qv::web
