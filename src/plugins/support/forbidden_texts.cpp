#include "plugins/support/forbidden_texts.h"

#include <fmt/format.h>

#include "base/error.h"
#include "base/log.h"
#include "base/text.h"
#include "plugins/support/penalties.h"
#include "plugins/support/players.h"

namespace qv {

Pattern compile_pattern(std::string_view entry) {
    return Pattern(fmt::format("(?i){}", trim(entry)));
}

std::vector<Pattern> compile_patterns(const std::vector<std::string>& entries,
                                      std::string_view plugin, std::string_view list) {
    std::vector<Pattern> patterns;
    for (const std::string& entry : entries) {
        const std::string_view text = trim(entry);
        if (text.empty()) {
            log::warn(fmt::format("{}: skipping empty {} entry", plugin, list));
            continue;
        }
        try {
            patterns.push_back(compile_pattern(text));
        } catch (const Error& error) {
            log::warn(fmt::format("{}: skipping invalid {} regex", plugin, list),
                      {{"pattern", text}, {"error", error.what()}});
        }
    }
    return patterns;
}

const Pattern* first_match(const std::vector<Pattern>& patterns, std::string_view text) {
    for (const Pattern& pattern : patterns) {
        if (pattern.found_in(text)) return &pattern;
    }
    return nullptr;
}

PenaltyType name_action(std::string_view setting) {
    return equal_ignoring_ascii_case(trim(setting), "ban") ? PenaltyType::Ban : PenaltyType::Kick;
}

void remove_for_name(const BotContext& bot, std::int64_t slot, const Pattern& found,
                     PenaltyType action, std::string_view plugin) {
    constexpr std::string_view reason = "Offensive player name";
    const std::string stored_reason = fmt::format("{} (matched {})", reason, found.text());
    if (action == PenaltyType::Ban) {
        bot.ban(bot.player_in_slot(slot_text(slot)), reason, std::nullopt, plugin, stored_reason);
    } else if (bot.kick(slot_text(slot), reason) != Delivery::cancelled) {
        record_penalty(bot, action, database_id(bot, slot), stored_reason, plugin);
    }
}

}  // namespace qv
