#pragma once

#include "bot/wording.h"
#include "core/bot_context.h"

namespace qv {

// Asks the game server who is playing, on which side, and with which settings, and brings the table
// of players, the store and the game state in line with it. Players found here are added silently:
// no plugin hears of them. What cannot be learned stays as it is; never throws.
void synchronise(const BotContext& bot, const BotWording& wording);

// The server's variables, as the answer to "serverinfo" gives them. Without an answer nothing
// changes and the result is false. Throws Error when the exchange fails.
bool refresh_server_info(const BotContext& bot);

}  // namespace qv
