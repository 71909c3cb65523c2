#pragma once

#include <string_view>

#include "record/value.h"

namespace qv::web {

// The loadout that a player's gear letters stand for: a list of {"slot", "code", "name",
// "category"} in slot order. Empty slots and unknown letters are left out.
Json decode_gear(std::string_view letters);

}  // namespace qv::web
