#pragma once

#include <nlohmann/json.hpp>
#include <optional>
#include <string>
#include <string_view>

namespace qv {

// A generic value: null, boolean, number, text, list or object. Objects keep their keys in
// ascending byte order.
using Json = nlohmann::json;

// The string under the key; nullopt when it is missing, is no string, or the value is no object.
std::optional<std::string> text_at(const Json& object, std::string_view key);

template <class T>
Json or_null(const std::optional<T>& value) {
    return value ? Json(*value) : Json();
}

}  // namespace qv
