#include "web/cvar_access.h"

#include <algorithm>
#include <array>

#include "base/text.h"
#include "rcon/variables.h"

namespace qv::web {
namespace {

// A variable is read by sending its bare name, which would run a command of that name.
bool is_known_variable(std::string_view name) {
    constexpr auto prefixes = std::to_array<std::string_view>({"g_", "sv_", "auth_", "bot_"});
    constexpr auto others =
        std::to_array<std::string_view>({"capturelimit", "dedicated", "fraglimit", "gamename",
                                         "mapname", "protocol", "timelimit", "version"});
    const std::string key = lower(name);
    return std::ranges::find(others, key) != others.end() ||
           std::ranges::any_of(prefixes, [&](auto prefix) { return key.starts_with(prefix); });
}

}  // namespace

void require_cvar_access(const Call& call, std::string_view name) {
    if (!call.is_admin() && (holds_secret(name) || !is_known_variable(name))) {
        throw Failure(403, "Admin access required");
    }
}

}  // namespace qv::web
