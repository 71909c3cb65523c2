#pragma once

#include <toml++/toml.h>

#include <string_view>

#include "record/read_error.h"

namespace qv::record {

// Parses into the TOML library's own types; do not include this from a header. Throws ReadError
// with line and column; the message never quotes a value.
toml::table parse_toml(std::string_view text);

}  // namespace qv::record
