#pragma once

#include <string_view>

#include "core/bot_context.h"
#include "plugins/commands/command_state.h"

namespace qv {

// Runs the chat line if it is a command of that plugin. "!kick bob" replies privately, "@kick bob"
// in public chat and "&kick bob" as big text. Refusals are always private.
void run_chat_command(const Event& event, const BotContext& bot, std::string_view plugin,
                      CommandState& state);

}  // namespace qv
