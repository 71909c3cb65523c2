#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/pattern.h"
#include "core/bot_context.h"

namespace qv {

// Compiles the trimmed pattern case-insensitively: its text() starts with "(?i)". Throws Error if
// it is invalid.
Pattern compile_pattern(std::string_view entry);

// The same for a plugin's list. Empty and invalid entries are skipped with a warning.
std::vector<Pattern> compile_patterns(const std::vector<std::string>& entries,
                                      std::string_view plugin, std::string_view list);

// The first pattern found in the text; null when there is none.
const Pattern* first_match(const std::vector<Pattern>& patterns, std::string_view text);

// The penalty for a forbidden name: Ban for "ban", Kick for anything else.
PenaltyType name_action(std::string_view setting);

// Kicks or bans a player whose name matched the pattern, and stores the penalty.
void remove_for_name(const BotContext& bot, std::int64_t slot, const Pattern& found,
                     PenaltyType action, std::string_view plugin);

}  // namespace qv
