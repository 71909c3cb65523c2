#include "record/value.h"

namespace qv {

std::optional<std::string> text_at(const Json& object, std::string_view key) {
    const auto value = object.is_object() ? object.find(key) : object.end();
    if (value == object.end() || !value->is_string()) return std::nullopt;
    return value->get<std::string>();
}

}  // namespace qv
