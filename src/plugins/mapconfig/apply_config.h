#pragma once

#include <optional>
#include <stop_token>
#include <string>
#include <vector>

#include "core/bot_context.h"
#include "model/maps.h"

namespace qv::mapconfig {

// The commands that give the game server the settings of a map, in order. The game type that runs
// is kept when the map supports it.
std::vector<std::string> build_commands(const MapConfig& config,
                                        const std::optional<std::string>& running_gametype);

// Announces the map and sends those commands; one that fails is logged and the next one follows.
// Takes an exchange with the server for each. A stop request ends it early. Returns false when
// there are commands and the server acknowledged none.
bool apply_config(const BotContext& bot, const MapConfig& config, const std::stop_token& stop = {});

}  // namespace qv::mapconfig
