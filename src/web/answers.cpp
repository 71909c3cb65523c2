#include "web/answers.h"

#include "record/json.h"

namespace qv::web {

net::Response json(const Json& value, int status) {
    return json_body(record::to_json(value), status);
}

net::Response json_body(std::string text, int status) {
    return {status, "application/json", std::move(text)};
}

}  // namespace qv::web
