#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "core/bot_context.h"

namespace qv {

// The player's bans that are in force, newest first.
std::vector<Penalty> active_bans(Storage& storage, std::int64_t client_id);

// "spamming (until 2026-01-31 18:04 UTC)".
std::string ban_text(const Penalty& ban);

// Tells a banned player why and until when they are banned, and kicks them.
void kick_banned_player(const BotContext& bot, const Client& player);

// The handler of "EVT_CLIENT_AUTH": kicks the player if they are marked as banned.
void check_ban_on_join(const Event& event, const BotContext& bot);

}  // namespace qv
