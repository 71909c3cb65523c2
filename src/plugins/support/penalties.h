#pragma once

#include <cstdint>
#include <string_view>

#include "core/bot_context.h"
#include "model/penalty.h"

namespace qv {

// Stores a penalty with the plugin's name as its keyword. Does nothing for a player without a
// database id. A store error is only logged, because the penalty has already been applied.
void record_penalty(const BotContext& bot, PenaltyType type, std::int64_t client_id,
                    std::string_view reason, std::string_view plugin);

}  // namespace qv
