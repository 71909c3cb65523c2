#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include "base/error.h"
#include "net/http.h"
#include "record/json.h"

namespace qv::web {

// Thrown by a handler to respond with the status and {"error": message}. Any other Error from a
// handler becomes status 500.
class Failure : public Error {
public:
    Failure(int http_status, const std::string& message) : Error(message), status(http_status) {}

    template <class... Args>
    Failure(int http_status, fmt::format_string<Args...> format, Args&&... args)
        requires(sizeof...(Args) > 0)
        : Failure(http_status, fmt::format(format, std::forward<Args>(args)...)) {}

    int status;
};

// The answer of the fleet and setup routes that have no other result.
struct CommandResponse {
    bool ok = false;
    std::string message;

    QV_RECORD(CommandResponse,
              QV_FIELD(ok),
              QV_FIELD(message));
};

// A Failure that is answered with a CommandResponse.
class CommandFailure : public Failure {
public:
    using Failure::Failure;
};

// For text that is already serialized JSON.
net::Response json_body(std::string text, int status = 200);

// Keys are written in sorted order. Use record::to_value() to embed a record.
net::Response json(const Json& value, int status = 200);

// A record on its own, with its fields in declared order.
template <record::Record T>
net::Response json(const T& value, int status = 200) {
    return json_body(record::to_json(value), status);
}

net::Response ok();                             // {"status": "ok"}
net::Response no_content();                     // 204
net::Response status_only(int status);          // with an empty body
net::Response command_ok(std::string message);  // {"ok": true, "message": …}

// The value, or Failure 404 with the message.
template <class T>
T or_404(std::optional<T> value, std::string_view message) {
    if (!value) throw Failure(404, std::string(message));
    return *std::move(value);
}

// What the action returns. Its Error becomes a Failure with the status and the prefix; a Failure
// passes unchanged.
template <class Action>
auto or_fail(int status, std::string_view prefix, Action&& action) try {
    return action();
} catch (const Failure&) {
    throw;
} catch (const Error& error) {
    throw Failure(status, "{}{}", prefix, error.what());
}

}  // namespace qv::web
