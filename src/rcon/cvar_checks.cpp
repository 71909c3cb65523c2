#include "rcon/cvar_checks.h"

#include <algorithm>

#include "rcon/variables.h"

namespace qv {

bool valid_cvar_name(std::string_view name) {
    return !name.empty() && name.size() <= 64 && std::ranges::all_of(name, is_cvar_name_character);
}

bool valid_cvar_value(std::string_view value) {
    return std::ranges::none_of(value, [](unsigned char c) { return c == '"' || c < 0x20; });
}

}  // namespace qv
