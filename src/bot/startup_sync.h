#pragma once

#include <vector>

#include "bot/wording.h"
#include "core/bot_context.h"
#include "parsers/urbanterror/replies.h"

namespace qv {

// Queries the players, their teams and the server settings, and updates the player table, the store
// and the game state. Emits no events. What cannot be queried stays unchanged; never throws.
// Returns false when the list of players could not be read.
bool synchronize(const BotContext& bot, const BotWording& wording);

// Removes the players that a "status" reply no longer lists, and queries and adds the newcomers
// among those it lists. Loads everybody's team. Emits no events. Throws Error when the exchange
// fails.
void update_players(const BotContext& bot, const std::vector<StatusPlayer>& listed,
                    const std::vector<StatusPlayer>& newcomers);

// Updates the game state from "serverinfo". Returns false, changing nothing, when the server stays
// silent. Throws Error when the exchange fails.
bool refresh_server_info(const BotContext& bot);

}  // namespace qv
