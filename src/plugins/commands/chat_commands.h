#pragma once

#include <string_view>

#include "core/bot_context.h"
#include "plugins/commands/command_state.h"

namespace qv {

// Runs the chat line if it is a command of that plugin. "!kick bob" replies privately, "@kick bob"
// in public chat and "&kick bob" as big text. Refusals are always private.
void run_chat_command(const Event& event, const BotContext& bot, std::string_view plugin,
                      CommandState& state);

// Whether the chat line is a command that the player may give as a moderator or higher.
bool is_moderator_command(std::string_view line, const Client& player);

}  // namespace qv
