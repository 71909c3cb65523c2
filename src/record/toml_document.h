#pragma once

#include <toml++/toml.h>

#include <string_view>

#include "record/read_error.h"

namespace qv::record {

// The document as the TOML library holds it, for sources that need its types; include this in no
// header. Throws ReadError with line and column, which never quotes a value.
toml::table parse_toml(std::string_view text);

}  // namespace qv::record
