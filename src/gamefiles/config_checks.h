#pragma once

#include <optional>
#include <vector>

#include "gamefiles/server_cfg.h"

// Rates the settings of a game server's configuration against what the bot needs.
namespace qv::gamefiles {

// One finding each for `g_log`, `g_logsync`, `g_logroll`, `sv_strictAuth` and the RCON password, in
// this order, and one for `g_gametype` when it is set.
std::vector<sync::ConfigCheck> run_config_checks(const ServerCfg& cfg);

// Single checks, for callers that build a list of their own.
sync::ConfigCheck check_g_log(const ServerCfg& cfg);
sync::ConfigCheck check_g_logroll(const ServerCfg& cfg);
std::optional<sync::ConfigCheck> check_g_gametype(const ServerCfg& cfg);

// A variable that should have exactly one value. `wrong` has a "{}" for the value that was found.
struct ExpectedValue {
    std::string_view key;
    std::string_view value;
    std::string_view status;  // of the finding when the value is wrong or missing
    std::string_view ok;
    std::string_view wrong;
    std::string_view missing;  // empty: an unset variable is ok
};
sync::ConfigCheck check_value(const ServerCfg& cfg, const ExpectedValue& expected);

}  // namespace qv::gamefiles
