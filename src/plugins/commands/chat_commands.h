#pragma once

#include <string_view>

#include "core/bot_context.h"
#include "plugins/commands/command_state.h"

namespace qv {

// Carries out what a player typed in chat, when it is a command of that plugin: "!kick bob" answers
// him alone, "@kick bob" answers in public chat and "&kick bob" in big letters. Everything else is
// ignored.
void run_chat_command(const Event& event, const BotContext& bot, std::string_view plugin,
                      CommandState& state);

}  // namespace qv
