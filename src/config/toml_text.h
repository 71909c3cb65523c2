#pragma once

#include <string>
#include <string_view>

#include "record/value.h"

// The whole TOML document as one generic value, to change it and write it back.
namespace qv {

// Throws Error with line, column and reason. Json has no date or time type, so these are stored as
// Json::binary, which toml_text() writes back unchanged.
Json parse_toml_document(std::string_view text);

// Serializes with sorted keys and without null members. Throws Error for values that TOML cannot
// represent.
std::string toml_text(const Json& document);

}  // namespace qv
