#pragma once

#include <optional>
#include <stop_token>
#include <string>
#include <vector>

#include "core/bot_context.h"
#include "model/maps.h"

namespace qv::mapconfig {

// The commands that apply a map's settings, in order. The current game type is kept when the map
// supports it.
std::vector<std::string> build_commands(const MapConfig& config,
                                        const std::optional<std::string>& running_gametype,
                                        const std::string& replaced_gametype = "");

struct ApplyResult {
    bool accepted = false;  // false when there are commands and the server acknowledged none
    // The server acknowledged another game type than the running one, which it applies at the next
    // map load. False when the running type could not be read.
    bool changes_gametype = false;
};

// Announces the map and sends those commands, waiting for each. A failed command is logged and the
// rest are still sent. Returns early on a stop request. Only a map start restores the usual type.
ApplyResult apply_config(const BotContext& bot, const MapConfig& config,
                         const std::stop_token& stop, bool is_map_start = true);

}  // namespace qv::mapconfig
