#pragma once

#include <cstdint>
#include <stop_token>

#include "core/bot_context.h"
#include "sync/client/master_http.h"

// The bot's pushes of players. Call them from one thread, so that an older level cannot overtake a
// newer one. Errors are logged.
namespace qv::sync {

// Pushes the connected players.
void push_players(const MasterHttp& master, std::int64_t server_id, const BotContext& bot,
                  const std::stop_token& stop);

// Pushes the changed levels that the master has not accepted yet, of absent players too.
void push_changed_rights(const MasterHttp& master, std::int64_t server_id, Storage& storage,
                         const std::stop_token& stop);

}  // namespace qv::sync
