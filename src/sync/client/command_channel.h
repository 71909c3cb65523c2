#pragma once

#include <chrono>
#include <stop_token>

#include "base/queue.h"
#include "core/bot_context.h"
#include "sync/client/master_link.h"
#include "sync/protocol/message.h"

namespace qv::sync {

// Keeps the master's websocket open while the bot is registered and puts the messages that arrive
// on the queue. The end of an open websocket counts as a lost master. Reconnects `retry` after a
// failure. Returns on a stop request.
void run_command_channel(MasterLink& link, const BotContext& bot, Queue<SyncMessage>& messages,
                         std::chrono::nanoseconds retry, const std::stop_token& stop);

}  // namespace qv::sync
