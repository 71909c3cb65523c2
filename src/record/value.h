#pragma once

#include <nlohmann/json.hpp>

namespace qv {

// A generic value: null, boolean, number, text, list or object. Objects keep their keys in
// ascending byte order.
using Json = nlohmann::json;

}  // namespace qv
