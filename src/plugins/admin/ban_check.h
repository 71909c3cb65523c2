#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "core/bot_context.h"

namespace qv {

// The bans that keep a player out now, newest first.
std::vector<Penalty> active_bans(Storage& storage, std::int64_t client_id);

// "spamming (until 2026-01-31 18:04 UTC)".
std::string ban_text(const Penalty& ban);

// Tells a banned player who has just been identified why and until when, and removes him.
void turn_away_banned(const Event& event, const BotContext& bot);

}  // namespace qv
