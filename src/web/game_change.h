#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "web/call.h"

namespace qv::web {

// Runs a change from rcon/changes.h and audits it, unless the game server refuses it (Failure 400)
// or rejects the RCON password. After silence or a failed exchange it may have happened, and is
// audited.
void run_audited_change(const Call& call, std::string_view action, const std::string& detail,
                        const std::function<void()>& change);

}  // namespace qv::web
