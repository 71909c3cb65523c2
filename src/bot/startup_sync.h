#pragma once

#include "bot/wording.h"
#include "core/bot_context.h"

namespace qv {

// Queries the players, their teams and the server settings, and updates the player table, the store
// and the game state. Emits no events. What cannot be queried stays unchanged; never throws.
// Returns false when the list of players could not be read.
bool synchronize(const BotContext& bot, const BotWording& wording);

// Updates the game state from "serverinfo". Returns false, changing nothing, when the server stays
// silent. Throws Error when the exchange fails.
bool refresh_server_info(const BotContext& bot);

}  // namespace qv
