#pragma once

#include <string>
#include <string_view>

#include "record/value.h"

// The whole TOML document as one generic value, to change it and write it back.
namespace qv {

// Throws Error with line, column and reason. A date or time, which a Json value cannot hold, stands
// in it as bytes (Json::binary) that toml_text() puts back as they are.
Json parse_toml_document(std::string_view text);

// The document, its tables and keys sorted by name; members that are null are left out. Throws
// Error for what TOML cannot hold.
std::string toml_text(const Json& document);

}  // namespace qv
