#pragma once

#include <nlohmann/json.hpp>
#include <optional>
#include <string>
#include <string_view>

namespace qv {

// Any JSON value. Object keys are sorted bytewise.
using Json = nlohmann::json;

// The string under the key; nullopt if it is missing or not a string, or `object` is not an object.
std::optional<std::string> text_at(const Json& object, std::string_view key);

template <class T>
Json or_null(const std::optional<T>& value) {
    return value ? Json(*value) : Json();
}

}  // namespace qv
