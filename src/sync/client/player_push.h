#pragma once

#include <cstdint>
#include <stop_token>
#include <vector>

#include "core/bot_context.h"
#include "sync/client/master_http.h"
#include "sync/protocol/heartbeat.h"

// The bot's pushes of players. Call them from one thread, so that an older level cannot overtake a
// newer one. Errors are logged.
namespace qv::sync {

// Pushes the connected players.
void push_players(const MasterHttp& master, std::int64_t server_id, const BotContext& bot,
                  const std::stop_token& stop);

// Pushes the changed levels that the master has not accepted yet, of absent players too.
void push_changed_rights(const MasterHttp& master, std::int64_t server_id, Storage& storage,
                         const std::stop_token& stop);

// Pushes the stored levels of the players above User in `fleet`, unless they are higher than those.
// A restored master learns of later demotions from this, and a master that knows the bot under a
// new id learns which levels it may lower. Returns whether the master accepted all.
bool repeat_stored_rights(const MasterHttp& master, std::int64_t server_id, Storage& storage,
                          const std::vector<EffectivePermission>& fleet,
                          const std::stop_token& stop);

}  // namespace qv::sync
