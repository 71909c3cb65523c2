#pragma once

#include <cstdint>
#include <string_view>

#include "core/bot_context.h"
#include "model/penalty.h"

namespace qv {

// Stores what a plugin did to a player; the plugin's name is the keyword. A player without a stored
// record (id 0) gets none. A store that fails is logged, and the caller goes on: the player has
// felt the penalty already.
void record_penalty(const BotContext& bot, PenaltyType type, std::int64_t client_id,
                    std::string_view reason, std::string_view plugin);

}  // namespace qv
