#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/pattern.h"
#include "core/bot_context.h"

namespace qv {

// The patterns of one of a plugin's lists; they find a text in any case. An entry that is empty or
// no pattern is left out with a warning. Their text() begins with "(?i)".
std::vector<Pattern> compile_patterns(const std::vector<std::string>& entries,
                                      std::string_view plugin, std::string_view list);

// The first pattern found in the text; null when there is none.
const Pattern* first_match(const std::vector<Pattern>& patterns, std::string_view text);

// What an administrator has in mind for players with a forbidden name: Ban for "ban", Kick for
// every other word.
PenaltyType name_action(std::string_view setting);

// Kicks or bans a player for the name in which the pattern was found, and records it.
void remove_for_name(const BotContext& bot, std::int64_t slot, const Pattern& found,
                     PenaltyType action, std::string_view plugin);

}  // namespace qv
