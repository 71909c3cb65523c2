#pragma once

#include <string_view>

// Checks for variable names and values that come from an administrator.
namespace qv {

// 1 to 64 ASCII letters, digits and underscores.
bool valid_cvar_name(std::string_view name);

// No double quote and no control character, so that the value stays one quoted argument.
bool valid_cvar_value(std::string_view value);

}  // namespace qv
