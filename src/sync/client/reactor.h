#pragma once

#include <string_view>

#include "core/bot_context.h"
#include "sync/protocol/message.h"

namespace qv::sync {

// Acts on one message of the master: carries out a remote command, and logs a configuration update
// or a global penalty. Failures are logged. SelfUninstall starts the removal script of the update
// server at `update_url` and ends the process.
void react(const SyncMessage& message, const BotContext& bot, std::string_view update_url);

}  // namespace qv::sync
