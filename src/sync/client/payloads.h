#pragma once

#include <cstdint>
#include <vector>

#include "core/bot_context.h"
#include "sync/protocol/events.h"
#include "sync/protocol/heartbeat.h"

// What the bot reports to its master.
namespace qv::sync {

// Stamped with the current time. The data of a chat event also names the speaker's `guid` and
// `name`, because the slot may have another player by the time the master gets it.
EventPayload event_payload(const Event& event, const BotContext& bot);

// The players that have a GUID, with their own rights only.
std::vector<PlayerSync> player_payloads(const Clients& clients);

// `bot` is null while the game server is not configured.
HeartbeatRequest heartbeat_payload(std::int64_t server_id, const BotContext* bot);

}  // namespace qv::sync
