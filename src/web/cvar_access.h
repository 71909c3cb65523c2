#pragma once

#include <string_view>

#include "web/call.h"

namespace qv::web {

// Throws Failure 403 unless the caller may read that server variable. Only administrators may read
// secrets, and names that could be console commands.
void require_cvar_access(const Call& call, std::string_view name);

}  // namespace qv::web
